/*
 * Serves mpegts.js transmuxing inside a worker, with the library's logging off.
 */
import LoggingControl from 'mpegts.js/src/utils/logging-control.js'
import serveTransmuxing from 'mpegts.js/src/core/transmuxing-worker.js'

LoggingControl.enableAll = false
serveTransmuxing(globalThis)
