import { useState, type MouseEvent } from 'react';
import { AskedPart } from '../parts/asked-part.tsx';
import { lazyPart } from '../parts/lazy-part.tsx';
import { UntilNextInput } from '../parts/until-next-input.tsx';
import type { PointMenuProps } from './point-menu-view.tsx';

const PointMenuView = lazyPart('page', async () => (await import('./point-menu-view.tsx')).PointMenuView);

export interface MenuPoint {
  readonly x: number;
  readonly y: number;
}

export interface PointMenuState {
  readonly open: boolean;
  /** Kept after closing, so that the menu fades out in place. */
  readonly point: MenuPoint | undefined;
  readonly setOpen: (open: boolean) => void;
  /** For the element or list that has the menu. */
  readonly onContextMenu: (event: MouseEvent) => void;
}

export function useContextMenuState(): PointMenuState {
  const [open, setOpen] = useState(false);
  const [point, setPoint] = useState<MenuPoint>();
  const onContextMenu = (event: MouseEvent) => {
    event.preventDefault();
    setPoint(pointOf(event));
    setOpen(true);
  };
  return { open, point, setOpen, onContextMenu };
}

/** A click by keyboard has no coordinates. */
function pointOf({ clientX, clientY, currentTarget, detail, type }: MouseEvent): MenuPoint {
  if (type !== 'click' || detail > 0) return { x: clientX, y: clientY };
  const { bottom, left } = currentTarget.getBoundingClientRect();
  return { x: left, y: bottom };
}

/** One menu for a whole list, which opens at a point of the screen and contains dropdown items. Loaded on first use. */
export function PointMenu(props: PointMenuProps) {
  const { point, setOpen } = props.menu;
  const [failed, setFailed] = useState<MenuPoint>();
  if (!point || point === failed) return null;
  const giveUp = () => {
    setFailed(point);
    setOpen(false);
  };
  return (
    <AskedPart onFailure={giveUp} place={<UntilNextInput onInput={() => setOpen(false)} />}>
      <PointMenuView {...props} />
    </AskedPart>
  );
}
