/*
 * Turns the sample catalogue into the JSON that players of the Xtream kind ask for. `xtreamAction`
 * picks the answer by the query's action: categories and details are built whole, while channels,
 * films and series go through `jsonList`, which writes them one by one. Ratings and dates are
 * calculated from the id alone, so a title has the same ones in its list and in its details, and
 * after each restart.
 */
import { inChunks, jsonAnswer, answer, type Answer } from './answer.ts'
import type { Catalogue, Category, Film } from './catalogue.ts'

/** What `player_api.php` answers to each action. Providers mix numbers and texts for one and the same sort of value. */
export function xtreamAction(catalogue: Catalogue, query: URLSearchParams, base: string): Answer | undefined {
  const action = query.get('action') ?? ''
  switch (action) {
    case 'get_live_categories':
      return jsonAnswer(catalogue.liveCategories().map(categoryEntry))
    case 'get_vod_categories':
      return jsonAnswer(catalogue.movieCategories().map(categoryEntry))
    case 'get_series_categories':
      return jsonAnswer(catalogue.seriesCategories().map(categoryEntry))
    case 'get_live_streams':
      // A channel without a guide gets null, since JSON would drop an undefined field.
      // `archiveDays` fills two fields: 7 gives 1 and 7, none gives 0 and 0.
      return jsonList(catalogue.channels(), ({ id, name, category, guideId, archiveDays }) => ({
        num: id,
        name,
        stream_type: 'live',
        stream_id: id,
        stream_icon: `${base}/logo/${id}.png`,
        epg_channel_id: guideId ?? null,
        added: String(addedAt(id)),
        category_id: category.id,
        tv_archive: archiveDays > 0 ? 1 : 0,
        tv_archive_duration: archiveDays,
        direct_source: '',
      }))
    // Here the year is part of the name, while `movieDetails` gives the name without it.
    case 'get_vod_streams':
      return jsonList(catalogue.movies(), (movie) => ({
        num: movie.id,
        name: `${movie.name} (${movie.year})`,
        stream_type: 'movie',
        stream_id: movie.id,
        stream_icon: `${base}/poster/${movie.id}.png`,
        rating: rating(movie.id),
        added: String(addedAt(movie.id)),
        category_id: movie.category.id,
        container_extension: movie.extension,
        direct_source: '',
      }))
    case 'get_series':
      return jsonList(catalogue.series(), (series) => seriesEntry(series, base))
    case 'get_vod_info':
      return jsonAnswer(movieDetails(catalogue, Number(query.get('vod_id')), base))
    case 'get_series_info':
      return jsonAnswer(seriesDetails(catalogue, Number(query.get('series_id')), base))
    // A missing action comes here as well, as an empty text. The caller has to handle undefined.
    default:
      return undefined
  }
}

/**
 * `movieDetails` also writes this length out as "00:01:00"; change both together.
 */
const filmSeconds = 60

function movieDetails(catalogue: Catalogue, id: number, base: string) {
  // A missing id arrives as 0 and a text as NaN. The condition is negated as a whole because each
  // comparison with NaN is false: `id < 1 || id > size` would let it pass.
  if (!(id >= 1 && id <= catalogue.size.movies)) return { info: [], movie_data: [] }
  const movie = catalogue.movie(id)
  return {
    info: {
      ...credits(movie),
      name: movie.name,
      movie_image: `${base}/poster/${id}.png`,
      cover_big: `${base}/poster/${id}.png`,
      releasedate: `${movie.year}-05-01`,
      rating: rating(id),
      duration_secs: filmSeconds,
      duration: '00:01:00',
      youtube_trailer: '',
    },
    movie_data: {
      stream_id: id,
      name: movie.name,
      added: String(addedAt(id)),
      category_id: movie.category.id,
      container_extension: movie.extension,
    },
  }
}

function seriesDetails(catalogue: Catalogue, id: number, base: string) {
  if (!(id >= 1 && id <= catalogue.size.series)) return { seasons: [], info: [], episodes: [] }
  const series = catalogue.show(id)
  // Titles and dates put a fixed 0 before the number, so seasons and episodes must stay below 10.
  // Each season comes a year after the one before: for a series of 2010, episode 3 of season 2 is
  // "S02E03", on 2011-10-03.
  const episodes = catalogue.episodes(id).map((episode) => ({
    id: String(episode.id),
    episode_num: episode.number,
    title: `${series.name} S0${episode.season}E0${episode.number}`,
    container_extension: series.extension,
    season: episode.season,
    info: {
      plot: series.plot,
      duration_secs: filmSeconds,
      movie_image: `${base}/cover/${episode.id}.png`,
      air_date: `${series.year + episode.season - 1}-10-0${episode.number}`,
    },
    direct_source: '',
  }))
  // The episodes become an object with the season as key, such as "1" and "2". For an unknown id
  // it is an empty array instead.
  return {
    seasons: [],
    info: seriesEntry(series, base),
    episodes: Object.groupBy(episodes, ({ season }) => season),
  }
}

function seriesEntry(series: Film, base: string) {
  return {
    ...credits(series),
    num: series.id,
    name: series.name,
    series_id: series.id,
    cover: `${base}/cover/${series.id}.png`,
    releaseDate: `${series.year}-10-01`,
    last_modified: String(addedAt(series.id)),
    rating: rating(series.id),
    category_id: series.category.id,
  }
}

/**
 * The first of the people directs, the others act. With one person, the cast is an empty text.
 */
function credits({ plot, genre, people }: Film) {
  return { plot, genre, director: people[0], cast: people.slice(1).join(', ') }
}

function categoryEntry({ id, name }: Category) {
  return { category_id: id, category_name: name, parent_id: 0 }
}

/**
 * From 0 to 9.9: id 7 gives 91, so 9.1, and id 8 gives 104, so 0.4.
 */
function rating(id: number) {
  return ((id * 13) % 100) / 10
}

/**
 * Each id is an hour later than the one before, so the highest id is the newest.
 */
function addedAt(id: number) {
  return 1_700_000_000 + id * 3600
}

function jsonList<T>(items: Iterable<T>, entry: (item: T) => object): Answer {
  function* texts() {
    let separator = '['
    for (const item of items) {
      yield separator + JSON.stringify(entry(item))
      separator = ','
    }
    // The separator also tells whether there was an item. Two items give "[{…}", ",{…}" and "]";
    // without one it is still "[", and the whole list is written here.
    yield separator === '[' ? '[]' : ']'
  }
  return answer('application/json', inChunks(texts()))
}
