/** The zone of whatever stands below the scopes. */
export const resultsZone = {
  zoneId: 'search.results',
  memoryKey: { scope: 'search', section: 'results' },
  neighbours: { above: 'search.scopes' },
} as const
