import { Component, type ReactNode } from 'react';
import { isStaleChunkError, reloadOnceForStaleChunk } from './stale-build.ts';

interface OptionalPartProps {
  readonly children: ReactNode;
  /** Shown instead of a part that has failed. */
  readonly place?: ReactNode;
  readonly onFailure?: () => void;
}

/** Wraps a part that the app can do without. If it fails, only this part is missing. */
export class OptionalPart extends Component<OptionalPartProps, { readonly hasFailed: boolean }> {
  override readonly state = { hasFailed: false };
  static getDerivedStateFromError = () => ({ hasFailed: true });

  override componentDidCatch(error: unknown) {
    console.error('A part of the program has stopped:', error);
    if (isStaleChunkError(error)) reloadOnceForStaleChunk();
    this.props.onFailure?.();
  }

  override render() {
    return this.state.hasFailed ? this.props.place : this.props.children;
  }
}
