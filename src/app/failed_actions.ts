/**
 * Replaces the browser's `reportError`, which would make a failed action look like any uncaught error. An event of its
 * own tells the two apart: when an action, an event handler or a part of the page fails, everything else goes on. React
 * keeps the function that it finds when it is loaded, so the entry point loads this file first.
 */
window.reportError = (error: unknown) => window.dispatchEvent(new CustomEvent(actionFailed, { detail: error }))

export const actionFailed = 'actionfailed'
