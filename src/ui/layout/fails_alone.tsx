import { Component, type ReactNode } from 'react'

interface Props {
  /** What is being drawn. When this changes after a failure, drawing is tried again. */
  what?: unknown
  onFailed?: () => void
  children: ReactNode
}

interface State {
  readonly what: unknown
  readonly hasFailed: boolean
}

/**
 * Leaves out its children if they can't be drawn, while everything around them stays. The failure is still reported at
 * the root.
 */
export class FailsAlone extends Component<Props, State> {
  override state: State = { what: this.props.what, hasFailed: false }

  static getDerivedStateFromProps({ what }: Props, before: State): State | null {
    return what === before.what ? null : { what, hasFailed: false }
  }

  static getDerivedStateFromError = () => ({ hasFailed: true })

  override componentDidCatch() {
    this.props.onFailed?.()
  }

  override render() {
    return this.state.hasFailed ? null : this.props.children
  }
}
