import type { Catalogue } from './catalogue.ts'

export interface Account {
  /** Scheme, host and port as the client reached the provider. */
  base: string
  username: string
  password: string
}

/** The extended M3U list: channels, then films, then the episodes of all series. */
export function* playlist(catalogue: Catalogue, account: Account): Generator<string> {
  const { base } = account
  yield `#EXTM3U url-tvg="${base}/guide.xml.gz"\n`
  for (const { id, name, category, guideId, archiveDays } of catalogue.channels()) {
    const archive =
      archiveDays > 0
        ? ` catchup="default" catchup-days="${archiveDays}" catchup-source="${mediaAddress(account, 'timeshift', archivePath)}/${id}.ts"`
        : ''
    // Every fifth channel comes as HLS.
    const address = mediaAddress(account, 'live', `${id}.${id % 5 === 0 ? 'm3u8' : 'ts'}`)
    yield `#EXTINF:-1 tvg-id="${guideId ?? ''}" tvg-name="${name}" tvg-logo="${base}/logo/${id}.png" tvg-chno="${id}"${archive} group-title="${category.name}",${name}\n${address}\n`
  }
  for (const { id, name, year, category, extension } of catalogue.movies()) {
    yield `#EXTINF:-1 tvg-name="${name}" tvg-logo="${base}/poster/${id}.png" group-title="${category.name}",${name} (${year})\n${mediaAddress(account, 'movie', `${id}.${extension}`)}\n`
  }
  for (const { id, name, category, extension } of catalogue.series()) {
    for (const episode of catalogue.episodes(id)) {
      const title = `${name} S0${episode.season}E0${episode.number}`
      yield `#EXTINF:-1 tvg-name="${title}" tvg-logo="${base}/cover/${id}.png" group-title="${category.name}",${title}\n${mediaAddress(account, 'series', `${episode.id}.${extension}`)}\n`
    }
  }
}

/** The times of the past programme, filled in by the player. */
const archivePath = '{duration_min}/{start_year}-{start_mon}-{start_day}:{start_hour}-{start_min}'

function mediaAddress({ base, username, password }: Account, kind: string, path: string) {
  return `${base}/${kind}/${encodeURIComponent(username)}/${encodeURIComponent(password)}/${path}`
}
