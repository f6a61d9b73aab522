import 'fake-indexeddb/auto';
import { createPortal } from 'react-dom';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pressButton, showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { NewIssueDialog } from './new-issue-dialog.tsx';

test('Escape ends a label that is being typed, and only then closes the dialog', async () => {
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
