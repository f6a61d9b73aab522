import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyFacetChange, type FacetChange, type MemberFacets, NO_FACETS, toggleInterest } from './member-facets.ts';
import { useFacetSaving } from './use-facet-saving.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function open(save: (change: FacetChange) => Promise<void>) {
  let shown: MemberFacets = NO_FACETS;
  let change: (own: MemberFacets) => void = () => {};
  function Screen() {
    const saving = useFacetSaving({ mine: NO_FACETS, save });
    shown = saving.facets;
    change = saving.change;
    return null;
  }
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Screen />));
  return {
    press: (area: string) => act(() => change(toggleInterest(shown, area))),
    shown: () => [...shown.interest],
    leave: () => act(async () => root.unmount()),
  };
}
const interestsOf = ({ own }: FacetChange) => [...own.interest];

test('several changes are saved together, and the last ones when the screen closes', async () => {
  const saved: string[][] = [];
  const screen = open(async (change) => void saved.push(interestsOf(change)));
  screen.press('a');
  screen.press('b');
  expect([screen.shown(), saved]).toEqual([['a', 'b'], []]);
  await act(() => vi.advanceTimersByTimeAsync(700));
  expect(saved).toEqual([['a', 'b']]);
  screen.press('c');
  await screen.leave();
  expect(saved).toEqual([['a', 'b'], ['c']]);
});

test('a change that could not be saved stays visible and is retried', async () => {
  const save = vi.fn<(change: FacetChange) => Promise<void>>().mockRejectedValueOnce(new Error('no signer'));
  const screen = open(save);
  screen.press('a');
  await act(() => vi.advanceTimersByTimeAsync(700));
  expect(screen.shown()).toEqual(['a']);
  await screen.leave();
  expect(save.mock.calls.map(([change]) => interestsOf(change))).toEqual([['a'], ['a']]);
});

test('a change that is undone while it is being saved stays undone', async () => {
  const save = vi.fn<(change: FacetChange) => Promise<void>>();
  save.mockImplementationOnce(() => new Promise((resolve) => setTimeout(resolve, 1_000)));
  const screen = open(save);
  screen.press('a');
  await act(() => vi.advanceTimersByTimeAsync(700));
  screen.press('a');
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  await screen.leave();
  const saved = save.mock.calls.reduce((now, [change]) => applyFacetChange(change, now), NO_FACETS);
  expect([...saved.interest]).toEqual([]);
});
