import './engines.ts'
