import { Component, type ReactNode } from 'react';
import styles from './area-boundary.module.css';
import { Notice } from './notice';

interface AreaBoundaryProps {
  /** What the area shows: something else is drawn anew. */
  place?: unknown;
  /** Leads out of an area that has its way back within. */
  onClose?: (() => void) | undefined;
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
    const { children, onClose, onFailure } = this.props;
    if (!this.state.failed) return children;
    if (onFailure) return null;
    const retry = () => this.setState({ failed: false });
    return (
      <div className={styles.failed}>
        <Notice tone="error" title="Не удалось показать эту часть окна" onRetry={retry} onClose={onClose}>
          Остальное работает. Если повтор не поможет, перезапустите Nadri.
        </Notice>
      </div>
    );
  }
}
