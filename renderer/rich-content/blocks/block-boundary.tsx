import { Component, type ReactNode } from 'react'
import { CodeBlock } from '../markdown/code-block'

interface BlockBoundaryProps {
  /** What failed, for the log. */
  name: string
  /** The source, which shows in place of a view that throws. */
  code: string
  language?: string
  /** Shows instead of the source as code. */
  fallback?: ReactNode
  children: ReactNode
}

interface BlockBoundaryState {
  code: string
  failed: boolean
}

/** Keeps the failure of one block away from the text around it. Another source gets another chance. */
export class BlockBoundary extends Component<BlockBoundaryProps, BlockBoundaryState> {
  override state: BlockBoundaryState = { code: this.props.code, failed: false }

  static getDerivedStateFromProps({ code }: BlockBoundaryProps, state: BlockBoundaryState) {
    return code === state.code ? null : { code, failed: false }
  }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: unknown) {
    console.warn(`The block "${this.props.name}" cannot be drawn:`, error)
  }

  override render() {
    const { code, language, fallback, children } = this.props
    return this.state.failed ? (fallback ?? <CodeBlock code={code} language={language} />) : children
  }
}
