/**
 * `reportError` takes what an action, an event handler or a part of the page has run into. The browser would mix that with
 * what fails by itself; here it goes its own way, since all else is as it was. React keeps the function that it finds when
 * it is loaded, so the entry point loads this first.
 */
window.reportError = (error: unknown) => window.dispatchEvent(new CustomEvent(actionFailed, { detail: error }))

export const actionFailed = 'actionfailed'
