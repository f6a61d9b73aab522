import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { useCover } from '#src/shell/gestures/covers.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { useWhenSeen } from './use-when-seen.ts';

type Cover = (page: ReactNode, isThere: boolean) => ReactNode;
const settings: Cover = (page, open) => (
  <SettingsOverlayContext value={{ open, section: '', show: () => {}, close: () => {} }}>{page}</SettingsOverlayContext>
);
const Picture = () => void useCover();
const picture: Cover = (page, isOpen) => [page, isOpen && <Picture key="picture" />];
const list: Cover = (page, isAside) => <PaneCoveredContext value={isAside}>{page}</PaneCoveredContext>;

test.each([
  ['the settings', settings],
  ['the channel list', list],
  ['a picture', picture],
])('a message that arrives while the page is covered by %s counts as seen once it is uncovered', (_, cover) => {
  const seen: string[] = [];
  function Page({ newest }: { readonly newest: string }): null {
    useWhenSeen(newest, () => seen.push(newest));
    return null;
  }
  const root = createRoot(document.createElement('div'));
  const show = (newest: string, isCovered: boolean) =>
    act(() => root.render(cover(<Page newest={newest} />, isCovered)));
  show('first', false);
  show('second', true);
  expect(seen).toEqual(['first']);
  show('second', false);
  expect(seen).toEqual(['first', 'second']);
  act(() => root.unmount());
});
