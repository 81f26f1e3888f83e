/*
 * Panels that stand in for a section's titles when there is no playlist, when the playlists can't
 * be read, or when the titles are empty or failed. The first two ask for the focus through
 * `autofocus`. The last one takes part in `BrowseFocus` with a zone of its own, so that the focus
 * can pass from its button to the titles that replace it.
 */
import { useEffect, useLayoutEffect } from 'react'
import { AppLogger } from '../../../core/log/logger.ts'
import { useContainer } from '../../../core/state/react.tsx'
import { VodStatusPanel } from '../../../ui/controls/status_panel.tsx'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { useFailureMessage } from '../../../ui/message_context.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { playlistList } from '../../library/application/playlist_state.ts'
import { browseRules, type BrowseSection, type Shelf } from '../application/browse_section.ts'
import { refreshTitles } from '../application/refresh_titles.ts'
import type { BrowseFocus } from './browse_focus.ts'
import { useBrowseTexts } from './browse_texts.ts'

const icons = { movies: 'noMovies', series: 'noSeries' } as const

export function NoPlaylistPanel({ section }: { section: BrowseSection }) {
  const navigator = useNavigator()
  const text = useBrowseTexts(section)
  return (
    <VodStatusPanel
      icon={icons[section]}
      title={text.noPlaylist}
      message={text.noPlaylistHint}
      action={{ label: text.addFirstPlaylist, autofocus: true, onSelect: () => navigator.open('/playlists') }}
    />
  )
}

/**
 * Trying again only invalidates `playlistList`; this panel doesn't wait for the outcome.
 */
export function PlaylistsFailedPanel({ section, error }: { section: BrowseSection; error: unknown }) {
  const c = useContainer()
  const text = useBrowseTexts(section)
  const reason = useFailureMessage(error)
  useFailureLog('playlists load failed', error)
  return (
    <VodStatusPanel
      icon="warning"
      title={text.failed}
      message={reason}
      action={{ label: text.tryAgain, autofocus: true, onSelect: () => c.invalidate(playlistList) }}
    />
  )
}

/** Replaces the titles when there are none, or when they can't be read. */
export function NoTitlesPanel({ shelf, focus, error }: { shelf: Shelf; focus: BrowseFocus; error?: unknown }) {
  const c = useContainer()
  const { section } = shelf
  const text = useBrowseTexts(section)
  const zoneId = focus.zone('empty')
  // Replaces the zones of the content shown before, whose rows are no longer there. A section that
  // offers no refresh has no button, so it names no zone and nothing here is given the focus.
  useLayoutEffect(() => {
    const ids = browseRules[section].offersRefresh ? [zoneId] : []
    focus.showContent({ ids, reveal: () => {}, startAt: () => {} })
  }, [focus, section, zoneId])
  const refresh = () => {
    // Lets the titles have the focus when they come. Otherwise the categories would get it when this button disappears.
    focus.await()
    refreshTitles(c, shelf).catch(reportError)
  }
  const reason = useFailureMessage(error)
  useFailureLog('titles load failed', error)
  // The same panel serves both cases, and the button runs `refresh` either way; only its label
  // differs.
  const [title, message, label] = error
    ? [text.failed, reason, text.tryAgain]
    : [text.empty, text.emptyHint, text.refresh]
  return (
    <FocusZoneRegion
      zoneId={zoneId}
      memoryKey={focus.memoryKey('empty')}
      itemKeys={browseRules[section].offersRefresh ? ['refresh'] : []}
      neighbours={{ start: focus.zone('categories') }}
      // Fills the whole scrolling area, without the padding around the content.
      style={{ position: 'absolute', inset: 0 }}
    >
      {(zone) => (
        <VodStatusPanel
          icon={error ? 'warning' : icons[section]}
          title={title}
          message={message || undefined}
          action={
            browseRules[section].offersRefresh ? { label, node: zone.nodeFor('refresh'), onSelect: refresh } : undefined
          }
        />
      )}
    </FocusZoneRegion>
  )
}

/**
 * Logs from an effect, so that drawing again with the same error adds no second entry. Without an
 * error it does nothing, which lets `NoTitlesPanel` call it for an empty list as well.
 */
function useFailureLog(what: string, error: unknown) {
  useEffect(() => {
    if (error) AppLogger.warn(`VOD: ${what}`, error)
  }, [what, error])
}
