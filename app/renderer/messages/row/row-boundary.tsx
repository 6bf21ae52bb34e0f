/*
 * A React error boundary around the content of one row. Its state keeps the last message it saw
 * next to the failure flag, so that a new message can clear the failure.
 */
import { Component, type ReactNode } from 'react';
import type { Message } from '../../content/message';
import { longText } from '../long-text';
import styles from './message-row.module.css';

interface RowBoundaryProps {
  message: Message;
  children: ReactNode;
}

interface RowBoundaryState {
  message: Message;
  failed: boolean;
}

/** Shows the plain text of a message that fails to render, and tries again when the message changes. */
export class RowBoundary extends Component<RowBoundaryProps, RowBoundaryState> {
  override state: RowBoundaryState = { message: this.props.message, failed: false };

  static getDerivedStateFromError(): Partial<RowBoundaryState> {
    return { failed: true };
  }

  /**
   * React also calls this for the render that follows an error. The message is the same object
   * then, and null keeps the flag. The comparison is by identity, so a changed message has to
   * arrive as a new object to be tried again.
   */
  static getDerivedStateFromProps(
    { message }: RowBoundaryProps,
    state: RowBoundaryState,
  ): RowBoundaryState | null {
    return message === state.message ? null : { message, failed: false };
  }

  override render(): ReactNode {
    const { text } = this.props.message;
    if (!this.state.failed) return this.props.children;
    // An error thrown here would not be caught by this boundary, so a text that isn't a string is
    // replaced by a fixed word.
    return <p className={styles.plain}>{typeof text === 'string' ? longText(text) : 'Сообщение'}</p>;
  }
}
