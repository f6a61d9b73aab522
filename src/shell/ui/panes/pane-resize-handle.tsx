import { LaterPart } from '../parts/later-part.tsx';
import { lazyPart } from '../parts/lazy-part.tsx';
import type { ResizeHandleProps } from './resize-handle.tsx';

const ResizeHandle = lazyPart('page', async () => (await import('./resize-handle.tsx')).ResizeHandle);

/** The draggable edge of a side panel. */
export const PaneResizeHandle = (props: ResizeHandleProps) => (
  <LaterPart>
    <ResizeHandle {...props} />
  </LaterPart>
);
