import { execFileSync } from 'node:child_process'

/** Key and certificate in one text, made by the `openssl` command. */
export function selfSignedCertificate(host: string) {
  const options =
    '-x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 30 -subj /CN=sample -keyout - -out -'
  const names = `subjectAltName=DNS:localhost,IP:${host}`
  return execFileSync('openssl', ['req', ...options.split(' '), '-addext', names], {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
  })
}
