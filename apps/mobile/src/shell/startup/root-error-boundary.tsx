import { Component, Fragment, type ReactNode } from 'react'
import { launchSettled, recordScriptError } from './script-error-guard'

interface BoundaryProps {
  children: ReactNode
  fallback: (retry: () => void) => ReactNode
}
interface BoundaryState {
  failed: boolean
  error: unknown
  attempt: number
}

/** Keeps a broken screen from taking the whole app with it. An error of the launch itself goes on to the top. */
export class RootErrorBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { failed: false, error: null, attempt: 0 }

  static getDerivedStateFromError(error: unknown): Partial<BoundaryState> {
    return { failed: true, error }
  }

  override componentDidCatch(error: unknown): void {
    recordScriptError(error, 'render')
  }

  private readonly retry = (): void => {
    this.setState(({ attempt }) => ({ failed: false, error: null, attempt: attempt + 1 }))
  }

  override render(): ReactNode {
    const { failed, error, attempt } = this.state
    if (!failed) return <Fragment key={attempt}>{this.props.children}</Fragment>
    if (!launchSettled()) throw error
    return this.props.fallback(this.retry)
  }
}
