import { useEffect, useState } from 'react';
import { useReducedMotion } from '../../gestures/reduced-effects.ts';
import { cn } from '../cn.ts';
import { Caret } from './brand-mark.tsx';
import type { BootLine } from './exit-log.ts';
import {
  EXIT_LOG_TONES,
  parseProgress,
  progressGauge,
  SCRAMBLE_MS,
  SCRAMBLE_STEPS,
  scrambleText,
  SPINNER_FRAMES,
  SPINNER_MS,
} from './terminal-text.ts';

export interface BootTerminalProps {
  readonly lines: readonly BootLine[];
}

/** Shows the steps of a full-screen process as terminal lines. Needs `BrandAnimationStyles`. */
export function BootTerminal({ lines }: BootTerminalProps) {
  return (
    <div aria-live="polite" className="w-full font-mono text-sm leading-6.5">
      {lines.map((line) => (
        <div key={line.id} className="ostrel-line-in flex gap-3">
          <Prompt dimmed={isSettled(line)} />
          <span className={cn('min-w-0 flex-1', isSettled(line) ? 'text-muted-foreground' : 'text-foreground')}>
            {line.text}
          </span>
          <LineStatus line={line} />
        </div>
      ))}
      <div className="flex gap-3">
        <Prompt />
        <Caret />
      </div>
    </div>
  );
}

const isSettled = ({ status, tone }: BootLine): boolean => status !== undefined && tone !== undefined;

const Prompt = ({ dimmed = false }) => (
  <span aria-hidden className={cn('text-accent2', dimmed && 'opacity-60')}>
    $
  </span>
);

function LineStatus({ line: { status, tone } }: { readonly line: BootLine }) {
  if (status === undefined) return <ExitLogSpinner />;
  const progress = tone ? undefined : parseProgress(status);
  if (progress) return <ExitLogProgress {...progress} />;
  return (
    <b className="font-semibold" style={{ color: EXIT_LOG_TONES[tone ?? 'ok'] }}>
      <ScrambleStatus status={status} />
    </b>
  );
}

function ExitLogSpinner() {
  const [frame, setFrame] = useState(0);
  const still = useReducedMotion();
  useEffect(() => {
    if (still) return undefined;
    const timer = setInterval(() => setFrame((current) => (current + 1) % SPINNER_FRAMES.length), SPINNER_MS);
    return () => clearInterval(timer);
  }, [still]);
  return <span aria-hidden>{SPINNER_FRAMES[still ? 0 : frame]}</span>;
}

export interface ExitLogProgressProps {
  readonly done: number;
  readonly total: number;
}

const ExitLogProgress = ({ done, total }: ExitLogProgressProps) => (
  <span className="num">{progressGauge(done, total)}</span>
);

export interface ScrambleStatusProps {
  readonly status: string;
}

/** A word that emerges from random characters. Screen readers only get the word. */
function ScrambleStatus({ status }: ScrambleStatusProps) {
  const still = useReducedMotion();
  return (
    <span>
      <span className="sr-only">{status}</span>
      <span aria-hidden>{still ? status : <Scrambling key={status} status={status} />}</span>
    </span>
  );
}

function Scrambling({ status }: { readonly status: string }) {
  const [shown, setShown] = useState(() => scrambleText(status, 0));
  useEffect(() => {
    let step = 0;
    const timer = setInterval(() => {
      step += 1;
      const done = step >= SCRAMBLE_STEPS;
      setShown(done ? status : scrambleText(status, Math.floor((step / SCRAMBLE_STEPS) * status.length)));
      if (done) clearInterval(timer);
    }, SCRAMBLE_MS);
    return () => clearInterval(timer);
  }, [status]);
  return shown;
}
