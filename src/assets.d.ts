declare module '*.module.css' {
  const classes: Readonly<Record<string, string>>
  export default classes
}

declare module '*.svg?raw' {
  const text: string
  export default text
}

declare module '*.css' {}

declare module '*?url' {
  const address: string
  export default address
}
