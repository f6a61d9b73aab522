import { useState, type ReactNode } from 'react';
import { ConfirmDialog } from './confirm-dialog.tsx';
import type { DialogTone } from './dialog.tsx';

export interface Question {
  readonly title: string;
  /** The consequence of confirming. */
  readonly description?: string;
  readonly confirmLabel: string;
  /** Default: "Cancel". */
  readonly cancelLabel?: string;
  readonly icon?: ReactNode;
  readonly tone?: DialogTone;
}

/**
 * Asks for confirmation within an async function: `if (!(await ask(…))) return;`. The caller must render the returned
 * dialog.
 */
export function useQuestion(): readonly [ask: (question: Question) => Promise<boolean>, dialog: ReactNode] {
  const [asked, setAsked] = useState<{ readonly question: Question; readonly answer: (yes: boolean) => void }>();
  const ask = (question: Question) =>
    new Promise<boolean>((resolve) => {
      setAsked({
        question,
        answer: (yes) => {
          setAsked(undefined);
          resolve(yes);
        },
      });
    });
  const dialog = asked && (
    <ConfirmDialog {...asked.question} onCancel={() => asked.answer(false)} onConfirm={() => asked.answer(true)} />
  );
  return [ask, dialog];
}
