import 'fake-indexeddb/auto';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { resetComposerDrafts } from '#src/chat/composer/draft/composer-drafts.ts';
import { forgetAnswers, useAnswers } from './use-answers.ts';

type Answers = ReturnType<typeof useAnswers>;

async function openForm() {
  let latest: Answers | undefined;
  const root = createRoot(document.createElement('div'));
  const Form = () => {
    latest = useAnswers(undefined);
    return null;
  };
  root.render(<Form />);
  await vi.waitFor(() => expect(latest).toBeDefined());
  return {
    answers: () => latest!,
    /** Simulates a reload. */
    close: () => {
      root.unmount();
      resetComposerDrafts();
    },
  };
}

test('useAnswers restores answers after a reload until they are sent', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  onTestFinished(() => void vi.unstubAllGlobals());
  const first = await openForm();
  first.answers().change('where', { option: 'other', text: 'The pier' });
  await vi.waitFor(() => expect(first.answers().inputs.size).toBe(1));
  first.answers().change('why', { text: 'I mend radios' });
  first.close();

  const second = await openForm();
  await vi.waitFor(() => expect(second.answers().inputs.get('why')).toEqual({ text: 'I mend radios' }));
  expect(second.answers().inputs.get('where')).toEqual({ option: 'other', text: 'The pier' });
  forgetAnswers();
  second.close();

  const third = await openForm();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(third.answers().inputs.size).toBe(0);
  third.close();
});
