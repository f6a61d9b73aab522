import { Component, type ReactNode } from 'react';
import { isStaleChunkError, reloadOnceForStaleChunk } from './stale-build.ts';

interface OptionalPartProps {
  readonly children: ReactNode;
  /** Stands there when it has failed. */
  readonly place?: ReactNode;
  readonly onFailure?: () => void;
}

/** Around what the program can do without: should it fail, it is missing, and everything else goes on. */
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
