/** The focus zone below the choice of what to search for. It holds the results, or the buttons shown in their place. */
export const resultsZone = {
  zoneId: 'search.results',
  memoryKey: { scope: 'search', section: 'results' },
  neighbours: { above: 'search.scopes' },
} as const
