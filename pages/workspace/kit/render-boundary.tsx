import { Component, type ErrorInfo, type ReactNode } from "react";

interface RenderBoundaryProps {
  /** What is drawn: with something else it is tried again. */
  resetKey: unknown;
  /** Stands in for what can't be drawn. */
  fallback?: ReactNode;
  /** The same, for what offers to try it again. */
  renderFallback?: (retry: () => void) => ReactNode;
  children: ReactNode;
}

interface RenderBoundaryState {
  resetKey?: unknown;
  hasFailed: boolean;
}

/** Keeps the rest of the page when a part of it can't be drawn. */
export class RenderBoundary extends Component<RenderBoundaryProps, RenderBoundaryState> {
  override state: RenderBoundaryState = { hasFailed: false };

  static getDerivedStateFromError(): Partial<RenderBoundaryState> {
    return { hasFailed: true };
  }

  static getDerivedStateFromProps(
    { resetKey }: RenderBoundaryProps,
    state: RenderBoundaryState,
  ): RenderBoundaryState | null {
    return resetKey === state.resetKey ? null : { resetKey, hasFailed: false };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error("[zundra] workspace render failed", error, componentStack ?? null);
  }

  readonly #retry = () => this.setState({ hasFailed: false });

  override render(): ReactNode {
    const { fallback, renderFallback, children } = this.props;
    if (!this.state.hasFailed) return children;
    return renderFallback?.(this.#retry) ?? fallback;
  }
}
