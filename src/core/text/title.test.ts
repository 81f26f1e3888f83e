import { expect, test } from 'vitest'
import { cleanTitle, cleanTitleCached, normalisedTitle } from './title.ts'

test.each([
  ['FR: TF1 HD', 'TF1', ['HD']],
  ['[UK] Sky News', 'Sky News', []],
  ['|AR| قناة 4K', 'قناة', ['4K']],
  ['uk: news hd', 'uk: news', ['HD']],
  ['Canal+ (FHD)', 'Canal+', ['FHD']],
  ['BBC One HD hd 1080P [ RAW )', 'BBC One', ['HD', '1080P', 'RAW']],
  ['Movies HD/RAW', 'Movies', ['HD', 'RAW']],
  ['News | HD', 'News', ['HD']],
  ['Fox 60fps\u00a0HEVC', 'Fox', ['60FPS', 'HEVC']],
  ['Ultra UHDTV', 'Ultra UHDTV', []],
  ['##### == SPORTS == #####', 'SPORTS', []],
  ['**NEW** Sports ==', '**NEW** Sports', []],
  ['Sports **NEW**', 'Sports **NEW**', []],
  ['Sports |VIP| HD', 'Sports |VIP|', ['HD']],
  ['#hashtag-', '#hashtag-', []],
  // Without its tags, nothing would be left of these names.
  ['[UK] 4K', '4K', []],
  ['- HD', '- HD', []],
  ['UK:', 'UK:', []],
  ['----', '----', []],
  ['  ', '  ', []],
])('"%s" shows as "%s" with %j', (name, title, tags) => {
  expect(cleanTitle(name)).toEqual({ title, tags })
})

test('the user’s own name is never cleaned', () => {
  expect(normalisedTitle({ name: 'FR: TF1 HD', customName: 'My HD' })).toEqual({ title: 'My HD', tags: [] })
  expect(normalisedTitle({ name: 'FR: TF1 HD', customName: null }).title).toBe('TF1')
})

test('the names asked for last are remembered', () => {
  const [kept, dropped] = [cleanTitleCached('kept HD'), cleanTitleCached('dropped HD')]
  for (let i = 0; i < 8191; i++) {
    cleanTitleCached(`name ${i}`)
    cleanTitleCached('kept HD')
  }
  expect(cleanTitleCached('kept HD')).toBe(kept)
  expect(cleanTitleCached('dropped HD')).not.toBe(dropped)
})
