import { Component, type ReactNode } from 'react';
import { Notice } from './notice';

interface AreaBoundaryProps {
  /** What the area shows: something else is drawn anew. */
  place?: unknown;
  /** Stands for the notice in the area's place. */
  onFailure?: () => void;
  children: ReactNode;
}

interface AreaBoundaryState {
  place: unknown;
  failed: boolean;
}

/** What can't be drawn costs the user one area instead of the whole window. */
export class AreaBoundary extends Component<AreaBoundaryProps, AreaBoundaryState> {
  override state: AreaBoundaryState = { place: this.props.place, failed: false };

  static getDerivedStateFromError(): Partial<AreaBoundaryState> {
    return { failed: true };
  }

  static getDerivedStateFromProps(
    { place }: AreaBoundaryProps,
    state: AreaBoundaryState,
  ): AreaBoundaryState | null {
    return place === state.place ? null : { place, failed: false };
  }

  override componentDidCatch(): void {
    this.props.onFailure?.();
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    if (this.props.onFailure) return null;
    const retry = () => this.setState({ failed: false });
    return <Notice tone="error" title="Не удалось показать эту часть окна" onRetry={retry} />;
  }
}
