import { useState, type ReactNode } from 'react';
import { ConfirmDialog } from './confirm-dialog.tsx';
import type { DialogTone } from './dialog.tsx';

export interface Question {
  readonly title: string;
  /** What follows from a yes. */
  readonly description?: string;
  readonly confirmLabel: string;
  readonly icon?: ReactNode;
  readonly tone?: DialogTone;
}

/** For something that goes on only after a yes: `if (!(await ask(…))) return;`. The dialog has to be drawn. */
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
