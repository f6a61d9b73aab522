import { Component, type ReactNode } from 'react';

interface BeforeDrawingProps {
  readonly onDraw: () => void;
  readonly children: ReactNode;
}

/** Calls `onDraw` just before React changes the DOM within it, while the old scroll position can still be read. */
export class BeforeDrawing extends Component<BeforeDrawingProps> {
  override getSnapshotBeforeUpdate(): null {
    this.props.onDraw();
    return null;
  }

  /** React requires this method beside the one above. */
  override componentDidUpdate(): void {}

  override render(): ReactNode {
    return this.props.children;
  }
}
