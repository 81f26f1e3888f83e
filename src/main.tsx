import './app/failed_actions.ts'
import { main } from './app/startup.tsx'

main()
