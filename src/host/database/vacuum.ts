/** Writes the database anew, without its empty room. Runs as a process of its own, which can be killed at any time. */
import { DatabaseSync } from 'node:sqlite'

const db = new DatabaseSync(process.argv[2]!, { timeout: 5000 })
db.exec('PRAGMA auto_vacuum = INCREMENTAL; VACUUM; PRAGMA wal_checkpoint(TRUNCATE)')
db.close()
