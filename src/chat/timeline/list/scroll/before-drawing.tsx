import { Component, type ReactNode } from 'react';

interface BeforeDrawingProps {
  readonly onDraw: () => void;
  readonly children: ReactNode;
}

/** Calls `onDraw` just before the page changes within it, when the old scroll position can still be read. */
export class BeforeDrawing extends Component<BeforeDrawingProps> {
  override getSnapshotBeforeUpdate(): null {
    this.props.onDraw();
    return null;
  }

  /** React wants one beside the method above. */
  override componentDidUpdate(): void {}

  override render(): ReactNode {
    return this.props.children;
  }
}
