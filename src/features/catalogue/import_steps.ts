/** What an import is doing. `import_labels.ts` has the words for it. */
export type ImportStep = NamedStep | SourceStep

export type NamedStep =
  | 'connecting_to_provider'
  | 'loading_live_categories'
  | 'loading_channels'
  | 'writing_channels'
  | 'downloading_playlist'
  | 'parsing_channels'
  | 'classifying_content'
  | 'loading_movie_categories'
  | 'loading_movies'
  | 'writing_movies'
  | 'loading_series_categories'
  | 'loading_series'
  | 'writing_series'
  | 'looking_up_epg_sources'
  | 'downloading_epg'
  | 'preparing_guide_database'
  | 'writing_epg'
  | 'cleaning_up_old_guide'

/** Downloads of a guide that has several sources: the number of the present one, and how many there are. */
type SourceStep = `downloading_epg_source:${number}:${number}`
