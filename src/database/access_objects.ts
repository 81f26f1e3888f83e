import { CategoryDao } from './category_dao.ts'
import { ChannelDao } from './channel_dao.ts'
import type { Connection } from './connection.ts'
import { EpgChannelDao, EpgProgrammeDao, EpgSourceDao } from './epg_dao.ts'
import { MovieDao } from './movie_dao.ts'
import { PlaylistDao } from './playlist_dao.ts'
import { RecordingDao } from './recording_dao.ts'
import { SearchDao } from './search_dao.ts'
import { EpisodeDao, SeriesDao } from './series_dao.ts'
import { WatchProgressDao } from './watch_progress_dao.ts'

/**
 * All SQL of the program, by subject. The methods are synchronous and run in the thread of the connection. Pages and
 * workers call them through `AppDatabase`, so their arguments and results are plain data.
 */
export class AccessObjects {
  readonly playlists: PlaylistDao
  readonly categories: CategoryDao
  readonly channels: ChannelDao
  readonly movies: MovieDao
  readonly series: SeriesDao
  readonly episodes: EpisodeDao
  readonly epgSources: EpgSourceDao
  readonly epgChannels: EpgChannelDao
  readonly epgProgrammes: EpgProgrammeDao
  readonly recordings: RecordingDao
  readonly watchProgress: WatchProgressDao
  readonly search: SearchDao

  constructor(db: Connection) {
    this.playlists = new PlaylistDao(db)
    this.categories = new CategoryDao(db)
    this.channels = new ChannelDao(db)
    this.movies = new MovieDao(db)
    this.series = new SeriesDao(db)
    this.episodes = new EpisodeDao(db)
    this.epgSources = new EpgSourceDao(db)
    this.epgChannels = new EpgChannelDao(db)
    this.epgProgrammes = new EpgProgrammeDao(db)
    this.recordings = new RecordingDao(db)
    this.watchProgress = new WatchProgressDao(db)
    this.search = new SearchDao(db)
  }
}
