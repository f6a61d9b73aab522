import 'fake-indexeddb/auto';
import { createPortal } from 'react-dom';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pressButton, showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import type { TicketView } from '../model/ticket-view.ts';
import type { ProjectRepository } from '../projects/project-repositories.ts';
import { NewIssueDialog } from './new-issue-dialog.tsx';

test('Escape first closes the field for a new label, and then the dialog', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  onTestFinished(() => void vi.unstubAllGlobals());
  const issues = <NewIssueDialog repositories={[]} tickets={[]} onCreate={async () => {}} />;
  onTestFinished(showScreen(createPortal(issues, document.body)));
  const escape = () =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }),
    );
  const field = () => document.querySelector('[aria-label="New label"]');

  await pressButton('New issue');
  await pressButton('Add a label');
  await vi.waitFor(() => expect(document.activeElement).toBe(field()));
  escape();
  await vi.waitFor(() => expect(field()).toBeNull());
  expect(document.querySelector('[role=dialog]')).not.toBeNull();
  escape();
  await vi.waitFor(() => expect(document.querySelector('[role=dialog]')).toBeNull());
});

test('the dialog offers fewer than 50 of 8,000 labels, the most used first', async () => {
  const address = { coordinate: 'boats' };
  const repositories = [{ address, name: 'Boats' }] as unknown as ProjectRepository[];
  const junk = Array.from({ length: 8_000 }, (_, at) => `label ${at}`);
  const tickets = [['hull'], ['hull'], junk].map((labels) => ({ repository: address, ticket: { labels } }));
  const issues = (
    <NewIssueDialog
      repositories={repositories}
      tickets={tickets as unknown as readonly TicketView[]}
      onCreate={async () => {}}
    />
  );
  onTestFinished(showScreen(createPortal(issues, document.body)));
  await pressButton('New issue');
  await vi.waitFor(() => expect(document.querySelectorAll('[aria-pressed]').length).toBeGreaterThan(0));
  const offered = [...document.querySelectorAll('[aria-pressed]')].map(({ textContent }) => textContent);
  expect(offered[0]).toBe('hull');
  expect(offered.length).toBeLessThan(50);
});
