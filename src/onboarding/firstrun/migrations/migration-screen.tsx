import { useEffect, useEffectEvent, useState } from 'react';
import { sleep } from '#src/core/clock.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { BootTerminal } from '#src/shell/ui/brand/boot-terminal.tsx';
import { BrandAnimationStyles } from '#src/shell/ui/brand/brand-animation-styles.tsx';
import { BrandMark } from '#src/shell/ui/brand/brand-mark.tsx';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import type { BootLine } from '#src/shell/ui/brand/exit-log.ts';
import { runLocalMigrations } from './run-local-migrations.ts';

const MESSAGES = messageDescriptorMap({
  upgrading: { id: 'dbMigrationGate.upgrading', defaultMessage: 'upgrading local storage' },
  done: { id: 'dbMigrationGate.done', defaultMessage: 'storage upgraded' },
  retried: { id: 'dbMigrationGate.retried', defaultMessage: 'goes on at the next start' },
  later: { id: 'dbMigrationGate.later', defaultMessage: 'LATER' },
});

const READ_MS = 500;
const OK = { status: 'OK', tone: 'ok' } as const;

const settled = (lines: readonly BootLine[]): BootLine[] =>
  lines.map((line) => (line.status === undefined ? { ...line, ...OK } : line));

/** Covers the page while the device's data is migrated. */
export function MigrationScreen({ onDone }: { readonly onDone: () => void }) {
  const { formatMessage } = useAppIntl();
  const [lines, setLines] = useState<readonly BootLine[]>([{ id: 'open', text: formatMessage(MESSAGES.upgrading) }]);
  const run = useEffectEvent(async () => {
    const isDone = await runLocalMigrations(getLocalDb().kv, ({ label, done, total }) =>
      setLines((current) => [
        ...settled(current),
        { id: `${label.id}:${done}`, text: formatMessage(label), status: `${done}/${total}` },
      ]),
    );
    const last: BootLine = isDone
      ? { id: 'done', text: formatMessage(MESSAGES.done), ...OK }
      : { id: 'done', text: formatMessage(MESSAGES.retried), status: formatMessage(MESSAGES.later), tone: 'warn' };
    setLines((current) => [...settled(current), last]);
    await sleep(READ_MS);
    onDone();
  });
  useEffect(() => {
    const timer = setTimeout(() => void run());
    return () => clearTimeout(timer);
  }, []);
  return (
    <output className="fixed inset-0 z-100 flex flex-col items-center justify-center gap-6 bg-background px-6">
      <BrandAnimationStyles />
      <SarvikCrest size={96} />
      <BrandMark />
      <div className="w-full max-w-84">
        <BootTerminal lines={lines} />
      </div>
    </output>
  );
}
