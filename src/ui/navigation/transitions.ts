import type { PopupKind, Transition } from './navigator.ts'

/**
 * How a page comes and goes, and what it does while another page covers it. Null means at once, without an animation.
 */
export interface PageTransition {
  enter(page: HTMLElement): Animation | null
  leave(page: HTMLElement): Animation | null
  cover(page: HTMLElement): Animation | null
  uncover(page: HTMLElement): Animation | null
}

const emphasised = 'cubic-bezier(0.23, 1, 0.32, 1)'
const standard = 'cubic-bezier(0.215, 0.61, 0.355, 1)'
const easeOut = 'cubic-bezier(0, 0, 0.58, 1)'

const hidden = { opacity: 0 }
const shown = { opacity: 1 }
const behind = { transform: 'scale(0.98)', opacity: 0.94 }
const inFront = { transform: 'none', opacity: 1 }

export function transitionOf(kind: Transition | PopupKind, reduced: boolean): PageTransition {
  const transition = reduced && kind !== 'none' ? calm : transitions[kind]
  return kind === 'player' ? neverHidingThePicture(transition) : transition
}

/**
 * Lets the player's page come or go at once when the playing picture moves there from the page below, or back. A
 * transition would hide the picture for a moment.
 */
function neverHidingThePicture({ enter, leave, ...others }: PageTransition): PageTransition {
  const hasPicture = (page: HTMLElement) => page.querySelector('[data-picture] > *') !== null
  return {
    ...others,
    enter: (page) => (hasPicture(page) ? null : enter(page)),
    leave: (page) => (hasPicture(page) ? leave(page) : null),
  }
}

const nothing = () => null
/** Leaves a page as it is until the page above it has arrived. */
const stay = (page: HTMLElement) => page.animate([shown, shown], { duration: 320 })

const transitions: Record<Transition | PopupKind, PageTransition> = {
  standard: {
    enter: (page) =>
      page.animate([{ transform: 'translateY(3%) scale(0.97)', opacity: 0 }, inFront], {
        duration: 320,
        easing: emphasised,
      }),
    leave: (page) =>
      page.animate([inFront, { transform: 'translateY(3%) scale(0.97)', opacity: 0 }], {
        duration: 220,
        easing: standard,
        fill: 'forwards',
      }),
    cover: (page) => page.animate([inFront, behind], { duration: 320, easing: standard }),
    uncover: (page) => page.animate([behind, inFront], { duration: 220, easing: standard }),
  },
  player: {
    // The screen turns black first, then the page appears.
    enter(page) {
      page.animate(
        [{ backgroundColor: 'transparent' }, { backgroundColor: '#000', offset: 0.4 }, { backgroundColor: '#000' }],
        {
          duration: 320,
          easing: easeOut,
        },
      )
      return (page.firstElementChild as HTMLElement).animate([hidden, { opacity: 0, offset: 0.35 }, shown], {
        duration: 320,
        easing: easeOut,
      })
    },
    leave: (page) => page.animate([shown, hidden], { duration: 220, easing: easeOut, fill: 'forwards' }),
    cover: stay,
    uncover: nothing,
  },
  gate: {
    enter: (page) => page.animate([hidden, shown], { duration: 220, easing: standard }),
    leave: (page) => page.animate([shown, hidden], { duration: 150, easing: standard, fill: 'forwards' }),
    cover: stay,
    uncover: nothing,
  },
  none: { enter: nothing, leave: nothing, cover: nothing, uncover: nothing },
  // Sheets and dialogs draw their own barrier and move their own panel, in `popups.module.css`.
  sheet: {
    enter: nothing,
    leave: (page) => page.animate([shown, hidden], { duration: 150, easing: standard, fill: 'forwards' }),
    cover: stay,
    uncover: nothing,
  },
  dialog: {
    enter: (page) => page.animate([hidden, shown], { duration: 150, easing: standard }),
    leave: (page) => page.animate([shown, hidden], { duration: 150, easing: standard, fill: 'forwards' }),
    cover: stay,
    uncover: nothing,
  },
}

/** With reduced motion everything only fades, within 100 ms. */
const calm: PageTransition = {
  enter: (page) => page.animate([hidden, shown], { duration: 100 }),
  leave: (page) => page.animate([shown, hidden], { duration: 100, fill: 'forwards' }),
  cover: (page) => page.animate([shown, shown], { duration: 100 }),
  uncover: nothing,
}
