import { Component, type ReactNode } from 'react'

interface Props {
  /** Something else is worth another try. */
  what?: unknown
  onFailed?: () => void
  children: ReactNode
}

interface State {
  readonly what: unknown
  readonly hasFailed: boolean
}

/** What can't be drawn is left out, and what stands around it stays. The root hears of the failure. */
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
