/*
 * Maps names for what an icon means to the markup of Phosphor drawings. The `?raw` suffix makes
 * Vite import each SVG file as a string, not as an address. The weight of a drawing follows its
 * use: bold for most actions, regular and fill for the outlined and filled pairs of the
 * navigation, duotone for the large icons of empty or failed screens. Two names may share one
 * drawing, as `favoritesFilled` and `rating` share the filled star, and `diagnose` and `motion`
 * the pulse. So a drawing can be replaced for one meaning without touching the other.
 */
import arrowClockwise from '@phosphor-icons/core/assets/bold/arrow-clockwise-bold.svg?raw'
import arrowCounterClockwise from '@phosphor-icons/core/assets/bold/arrow-counter-clockwise-bold.svg?raw'
import arrowDown from '@phosphor-icons/core/assets/bold/arrow-down-bold.svg?raw'
import arrowFatUp from '@phosphor-icons/core/assets/bold/arrow-fat-up-bold.svg?raw'
import arrowLeft from '@phosphor-icons/core/assets/bold/arrow-left-bold.svg?raw'
import arrowRight from '@phosphor-icons/core/assets/bold/arrow-right-bold.svg?raw'
import arrowSquareOut from '@phosphor-icons/core/assets/bold/arrow-square-out-bold.svg?raw'
import arrowUp from '@phosphor-icons/core/assets/bold/arrow-up-bold.svg?raw'
import backspace from '@phosphor-icons/core/assets/bold/backspace-bold.svg?raw'
import calendarDots from '@phosphor-icons/core/assets/bold/calendar-dots-bold.svg?raw'
import cardsThree from '@phosphor-icons/core/assets/bold/cards-three-bold.svg?raw'
import caretDown from '@phosphor-icons/core/assets/bold/caret-down-bold.svg?raw'
import caretRight from '@phosphor-icons/core/assets/bold/caret-right-bold.svg?raw'
import chartBar from '@phosphor-icons/core/assets/bold/chart-bar-bold.svg?raw'
import check from '@phosphor-icons/core/assets/bold/check-bold.svg?raw'
import circleDashed from '@phosphor-icons/core/assets/bold/circle-dashed-bold.svg?raw'
import circleNotch from '@phosphor-icons/core/assets/bold/circle-notch-bold.svg?raw'
import clipboardText from '@phosphor-icons/core/assets/bold/clipboard-text-bold.svg?raw'
import clock from '@phosphor-icons/core/assets/bold/clock-bold.svg?raw'
import clockCounterClockwise from '@phosphor-icons/core/assets/bold/clock-counter-clockwise-bold.svg?raw'
import code from '@phosphor-icons/core/assets/bold/code-bold.svg?raw'
import copy from '@phosphor-icons/core/assets/bold/copy-bold.svg?raw'
import cornersOut from '@phosphor-icons/core/assets/bold/corners-out-bold.svg?raw'
import cpu from '@phosphor-icons/core/assets/bold/cpu-bold.svg?raw'
import dotsThree from '@phosphor-icons/core/assets/bold/dots-three-bold.svg?raw'
import dotsSixVertical from '@phosphor-icons/core/assets/bold/dots-six-vertical-bold.svg?raw'
import downloadSimple from '@phosphor-icons/core/assets/bold/download-simple-bold.svg?raw'
import eye from '@phosphor-icons/core/assets/bold/eye-bold.svg?raw'
import eyeSlash from '@phosphor-icons/core/assets/bold/eye-slash-bold.svg?raw'
import fastForward from '@phosphor-icons/core/assets/bold/fast-forward-bold.svg?raw'
import filmSlate from '@phosphor-icons/core/assets/bold/film-slate-bold.svg?raw'
import frameCorners from '@phosphor-icons/core/assets/bold/frame-corners-bold.svg?raw'
import gauge from '@phosphor-icons/core/assets/bold/gauge-bold.svg?raw'
import gearSix from '@phosphor-icons/core/assets/bold/gear-six-bold.svg?raw'
import headset from '@phosphor-icons/core/assets/bold/headset-bold.svg?raw'
import house from '@phosphor-icons/core/assets/bold/house-bold.svg?raw'
import info from '@phosphor-icons/core/assets/bold/info-bold.svg?raw'
import link from '@phosphor-icons/core/assets/bold/link-bold.svg?raw'
import listBullets from '@phosphor-icons/core/assets/bold/list-bullets-bold.svg?raw'
import lock from '@phosphor-icons/core/assets/bold/lock-bold.svg?raw'
import lockOpen from '@phosphor-icons/core/assets/bold/lock-open-bold.svg?raw'
import magnifyingGlass from '@phosphor-icons/core/assets/bold/magnifying-glass-bold.svg?raw'
import minus from '@phosphor-icons/core/assets/bold/minus-bold.svg?raw'
import password from '@phosphor-icons/core/assets/bold/password-bold.svg?raw'
import moon from '@phosphor-icons/core/assets/bold/moon-bold.svg?raw'
import palette from '@phosphor-icons/core/assets/bold/palette-bold.svg?raw'
import pencilSimple from '@phosphor-icons/core/assets/bold/pencil-simple-bold.svg?raw'
import pulse from '@phosphor-icons/core/assets/bold/pulse-bold.svg?raw'
import queue from '@phosphor-icons/core/assets/bold/queue-bold.svg?raw'
import pictureInPicture from '@phosphor-icons/core/assets/bold/picture-in-picture-bold.svg?raw'
import plus from '@phosphor-icons/core/assets/bold/plus-bold.svg?raw'
import record from '@phosphor-icons/core/assets/bold/record-bold.svg?raw'
import rewind from '@phosphor-icons/core/assets/bold/rewind-bold.svg?raw'
import rss from '@phosphor-icons/core/assets/bold/rss-bold.svg?raw'
import screencast from '@phosphor-icons/core/assets/bold/screencast-bold.svg?raw'
import shieldCheck from '@phosphor-icons/core/assets/bold/shield-check-bold.svg?raw'
import skipForward from '@phosphor-icons/core/assets/bold/skip-forward-bold.svg?raw'
import speakerHigh from '@phosphor-icons/core/assets/bold/speaker-high-bold.svg?raw'
import speakerSlash from '@phosphor-icons/core/assets/bold/speaker-slash-bold.svg?raw'
import squareSplitHorizontal from '@phosphor-icons/core/assets/bold/square-split-horizontal-bold.svg?raw'
import star from '@phosphor-icons/core/assets/bold/star-bold.svg?raw'
import swap from '@phosphor-icons/core/assets/bold/swap-bold.svg?raw'
import subtitles from '@phosphor-icons/core/assets/bold/subtitles-bold.svg?raw'
import sun from '@phosphor-icons/core/assets/bold/sun-bold.svg?raw'
import televisionSimple from '@phosphor-icons/core/assets/bold/television-simple-bold.svg?raw'
import timer from '@phosphor-icons/core/assets/bold/timer-bold.svg?raw'
import translate from '@phosphor-icons/core/assets/bold/translate-bold.svg?raw'
import trash from '@phosphor-icons/core/assets/bold/trash-bold.svg?raw'
import userCircle from '@phosphor-icons/core/assets/bold/user-circle-bold.svg?raw'
import x from '@phosphor-icons/core/assets/bold/x-bold.svg?raw'
import calendarDotsDuotone from '@phosphor-icons/core/assets/duotone/calendar-dots-duotone.svg?raw'
import cardsThreeDuotone from '@phosphor-icons/core/assets/duotone/cards-three-duotone.svg?raw'
import clockCounterClockwiseDuotone from '@phosphor-icons/core/assets/duotone/clock-counter-clockwise-duotone.svg?raw'
import compassDuotone from '@phosphor-icons/core/assets/duotone/compass-duotone.svg?raw'
import eyeSlashDuotone from '@phosphor-icons/core/assets/duotone/eye-slash-duotone.svg?raw'
import filmSlateDuotone from '@phosphor-icons/core/assets/duotone/film-slate-duotone.svg?raw'
import magnifyingGlassDuotone from '@phosphor-icons/core/assets/duotone/magnifying-glass-duotone.svg?raw'
import queueDuotone from '@phosphor-icons/core/assets/duotone/queue-duotone.svg?raw'
import recordDuotone from '@phosphor-icons/core/assets/duotone/record-duotone.svg?raw'
import starDuotone from '@phosphor-icons/core/assets/duotone/star-duotone.svg?raw'
import televisionSimpleDuotone from '@phosphor-icons/core/assets/duotone/television-simple-duotone.svg?raw'
import warningDuotone from '@phosphor-icons/core/assets/duotone/warning-duotone.svg?raw'
import wifiSlashDuotone from '@phosphor-icons/core/assets/duotone/wifi-slash-duotone.svg?raw'
import cardsThreeFill from '@phosphor-icons/core/assets/fill/cards-three-fill.svg?raw'
import checkCircleFill from '@phosphor-icons/core/assets/fill/check-circle-fill.svg?raw'
import clockCountdownFill from '@phosphor-icons/core/assets/fill/clock-countdown-fill.svg?raw'
import filmSlateFill from '@phosphor-icons/core/assets/fill/film-slate-fill.svg?raw'
import houseFill from '@phosphor-icons/core/assets/fill/house-fill.svg?raw'
import pauseFill from '@phosphor-icons/core/assets/fill/pause-fill.svg?raw'
import playFill from '@phosphor-icons/core/assets/fill/play-fill.svg?raw'
import screencastFill from '@phosphor-icons/core/assets/fill/screencast-fill.svg?raw'
import squaresFourFill from '@phosphor-icons/core/assets/fill/squares-four-fill.svg?raw'
import starFill from '@phosphor-icons/core/assets/fill/star-fill.svg?raw'
import stopFill from '@phosphor-icons/core/assets/fill/stop-fill.svg?raw'
import televisionSimpleFill from '@phosphor-icons/core/assets/fill/television-simple-fill.svg?raw'
import warningCircleFill from '@phosphor-icons/core/assets/fill/warning-circle-fill.svg?raw'
import xCircleFill from '@phosphor-icons/core/assets/fill/x-circle-fill.svg?raw'
import cardsThreeRegular from '@phosphor-icons/core/assets/regular/cards-three.svg?raw'
import filmSlateRegular from '@phosphor-icons/core/assets/regular/film-slate.svg?raw'
import houseRegular from '@phosphor-icons/core/assets/regular/house.svg?raw'
import imageRegular from '@phosphor-icons/core/assets/regular/image.svg?raw'
import squaresFourRegular from '@phosphor-icons/core/assets/regular/squares-four.svg?raw'
import televisionSimpleRegular from '@phosphor-icons/core/assets/regular/television-simple.svg?raw'

/** The program's icons, named by what they mean. An icon that is added here shows up in the gallery too. */
export const glyphs = {
  // Sections of the program, in the side rail and on the phone's bar. There the icon of the current section is filled.
  home: house,
  homeOutline: houseRegular,
  homeFilled: houseFill,
  live: televisionSimple,
  liveOutline: televisionSimpleRegular,
  liveFilled: televisionSimpleFill,
  movies: filmSlate,
  moviesOutline: filmSlateRegular,
  moviesFilled: filmSlateFill,
  series: cardsThree,
  seriesOutline: cardsThreeRegular,
  seriesFilled: cardsThreeFill,
  moreOutline: squaresFourRegular,
  moreFilled: squaresFourFill,
  channels: listBullets,
  search: magnifyingGlass,
  favorites: star,
  favoritesFilled: starFill,
  settings: gearSix,
  guide: calendarDots,
  recordings: record,
  catchup: clockCounterClockwise,
  playlists: queue,
  time: clock,

  // Actions.
  back: arrowLeft,
  forward: arrowRight,
  skip: skipForward,
  open: caretRight,
  expand: caretDown,
  close: x,
  check,
  add: plus,
  remove: minus,
  refresh: arrowClockwise,
  more: dotsThree,
  edit: pencilSimple,
  delete: trash,
  hide: eyeSlash,
  show: eye,
  copy,
  paste: clipboardText,
  link,
  moveUp: arrowUp,
  moveDown: arrowDown,
  lock,
  unlocked: lockOpen,
  play: playFill,
  pause: pauseFill,
  stop: stopFill,
  skipBack: rewind,
  skipForward: fastForward,
  fullScreen: cornersOut,
  aspect: frameCorners,
  subtitles,
  brightness: sun,
  float: pictureInPicture,
  sideBySide: squareSplitHorizontal,
  swap,
  sleep: moon,
  stats: chartBar,
  cast: screencast,
  casting: screencastFill,
  otherPlayer: arrowSquareOut,
  diagnose: pulse,
  support: headset,
  sound: speakerHigh,
  muted: speakerSlash,
  erase: backspace,
  capitals: arrowFatUp,
  reset: arrowCounterClockwise,
  headers: code,
  guideSources: rss,
  drag: dotsSixVertical,
  import: downloadSimple,

  // Settings.
  appearance: palette,
  language: translate,
  motion: pulse,
  engine: cpu,
  buffer: gauge,
  timeLimit: timer,
  pin: password,

  // Marks on pictures and beside text.
  rating: starFill,
  picture: imageRegular,
  info,
  checked: checkCircleFill,
  account: userCircle,
  waiting: circleDashed,
  working: circleNotch,
  failed: warningCircleFill,
  cancelled: xCircleFill,
  verify: shieldCheck,
  endsSoon: clockCountdownFill,

  // Large icons above the message of an empty or failed screen.
  warning: warningDuotone,
  nothingFound: magnifyingGlassDuotone,
  noChannels: televisionSimpleDuotone,
  noMovies: filmSlateDuotone,
  noSeries: cardsThreeDuotone,
  noFavorites: starDuotone,
  noRecents: clockCounterClockwiseDuotone,
  noRecordings: recordDuotone,
  noPlaylists: queueDuotone,
  noGuide: calendarDotsDuotone,
  notHere: compassDuotone,
  offline: wifiSlashDuotone,
  hidden: eyeSlashDuotone,
} as const

/**
 * The names that `glyphs` has, as a union taken from the object itself, so a new entry extends the
 * type without a second list to keep up. Removing or renaming an entry turns uses of the old name
 * that are checked against this type into type errors. These are the keys, not the names of the
 * imports, and the two can differ: `skipForward` here is the fast-forward drawing, while the
 * import called `skipForward` is found under `skip`.
 */
export type IconName = keyof typeof glyphs
