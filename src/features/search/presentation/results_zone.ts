/** The focus zone below the scopes, for results as well as for buttons. */
export const resultsZone = {
  zoneId: 'search.results',
  memoryKey: { scope: 'search', section: 'results' },
  neighbours: { above: 'search.scopes' },
} as const
