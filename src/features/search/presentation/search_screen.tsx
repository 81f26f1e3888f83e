import { useEffect, useState } from 'react'
import { isNarrowPortrait, isTvLayout } from '../../../core/device/layout.ts'
import { valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts, formatCount } from '../../../core/translations/languages.ts'
import { SectionAmbientBackdrop } from '../../../ui/backdrop/section_ambient_backdrop.tsx'
import { sectionAccents } from '../../../ui/backdrop/section_accents.ts'
import { FavoritesRailRow } from '../../../ui/controls/favorites_rail_row.tsx'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { TextField } from '../../../ui/fields/text_field.tsx'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { closeKeyboard, keyboardInset } from '../../../ui/keyboard/keyboard_state.ts'
import { useLanguage } from '../../../ui/language.ts'
import { tvOverscanInset } from '../../../ui/layout/layout_metrics.tsx'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { shownTextScale } from '../../../ui/theme/theme.ts'
import { searchScopes, type SearchScope } from '../../locations.ts'
import { searchesForgotten, searchQuery, searchResults } from '../application/search.ts'
import { Results } from './results.tsx'
import { scopeTexts } from './scope_texts.ts'
import styles from './search_screen.module.css'

/** Searches channels, films and series by one field. The scopes choose which results are shown. */
export function SearchScreen({ args }: { args: { focusesField: boolean; scope: SearchScope } }) {
  const c = useContainer()
  const navigator = useNavigator()
  const text = texts(useLanguage())
  const television = useLayout(isTvLayout)
  const isUpright = useLayout(isNarrowPortrait)
  const overscan = useLayout(tvOverscanInset)
  const screenHeight = useLayout(({ height }) => height)
  const keyboardHeight = useWatch(keyboardInset)
  const forgotten = useWatch(searchesForgotten)
  const [typed, setTyped] = useState({ query: '', forgotten })
  const query = typed.forgotten === forgotten ? typed.query : ''
  const setQuery = (words: string) => setTyped({ query: words, forgotten })
  const [scope, setScope] = useState(args.scope)
  const [fieldNode] = useState(() => new FocusNode('search.field'))
  // When a covered search page comes back, it searches for its own text again.
  useEffect(() => c.set(searchQuery, query), [c, query])
  const margin = television ? Math.max(overscan, 24) : 16
  return (
    <div className={styles.page}>
      <SectionAmbientBackdrop accent={sectionAccents.search} />
      <div
        className={styles.column}
        data-compact={(keyboardHeight > 0 && screenHeight < 500) || undefined}
        style={{ paddingInline: margin, paddingBlockStart: margin, paddingBlockEnd: keyboardHeight }}
      >
        <FocusSurfaceButton
          label={text.back}
          onSelect={() => navigator.popOrGoHome()}
          radius={12}
          className={styles.back}
        >
          <Icon name="back" size={television ? 26 : 20} mirrored />
        </FocusSurfaceButton>
        <h1 className={styles.title}>{text.title}</h1>
        <TextField
          label={text.title}
          // With large text the hint is short: the long one would be cut off, and name only half of what can be found.
          hint={isUpright && shownTextScale() > 1.1 ? text.title : text.hint}
          value={query}
          onChanged={setQuery}
          submit="search"
          node={fieldNode}
          autofocus={television || args.focusesField}
          onKey={({ key, phase }) =>
            key === 'down' && phase !== 'up' && Boolean(focusRegistry.lookup('search.scopes')?.requestFocus(scope))
          }
          leading={<Icon name="search" size={20} />}
          trailing={
            query !== '' && (
              <FocusSurfaceButton
                label={text.clear}
                tone="clear"
                onSelect={() => setQuery('')}
                className={styles.clear}
              >
                <Icon name="close" size={18} />
              </FocusSurfaceButton>
            )
          }
          className={styles.field}
        />
        <Scopes
          scope={scope}
          onChosen={setScope}
          toField={() => fieldNode.requestFocus()}
          hasQuery={query.trim() !== ''}
        />
        <div
          className={styles.results}
          // Scrolling by finger closes the keyboard, to make room for the results.
          onScrollCapture={() => television || closeKeyboard(c)}
        >
          <Results query={query} scope={scope} onScope={setScope} />
        </div>
      </div>
    </div>
  )
}

function Scopes({
  scope,
  onChosen,
  toField,
  hasQuery,
}: {
  scope: SearchScope
  onChosen: (scope: SearchScope) => void
  toField: () => boolean
  hasQuery: boolean
}) {
  const language = useLanguage()
  const results = valueOr(useWatch(searchResults), null)
  const countOf = (one: SearchScope) => {
    if (!results || !hasQuery) return ''
    const { channels, movies, series } = results
    const counts = { channels: channels.length, movies: movies.length, series: series.length }
    const count = one === 'all' ? counts.channels + counts.movies + counts.series : counts[one]
    return formatCount(language, count)
  }
  return (
    <FocusZoneRegion
      zoneId="search.scopes"
      memoryKey={{ scope: 'search', section: 'scopes' }}
      itemKeys={searchScopes}
      axis="horizontal"
      policy="selectedFirst"
      preferredKey={scope}
      neighbours={{ below: 'search.results' }}
      aboveExit={toField}
      onMoved={(key) => onChosen(key as SearchScope)}
      className={styles.scopes}
    >
      {(zone) =>
        searchScopes.map((one) => (
          <FavoritesRailRow
            key={one}
            chip
            label={scopeTexts(language)[one]}
            count={countOf(one)}
            selected={one === scope}
            node={zone.nodeFor(one)}
            onSelect={() => onChosen(one)}
          />
        ))
      }
    </FocusZoneRegion>
  )
}

const texts = defineTexts({
  title: { en: 'Search', fr: 'Recherche', es: 'Búsqueda', ar: 'بحث' },
  clear: { en: 'Clear', fr: 'Effacer', es: 'Borrar', ar: 'مسح' },
  hint: {
    en: 'Search channels, movies and series',
    fr: 'Rechercher des chaînes, films et séries',
    es: 'Buscar canales, películas y series',
    ar: 'ابحث في القنوات والأفلام والمسلسلات',
  },
})
