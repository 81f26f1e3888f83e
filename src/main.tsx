import { main } from './app/startup.tsx'

main()
