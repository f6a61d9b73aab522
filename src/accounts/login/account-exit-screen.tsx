import type { CSSProperties } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import { BootTerminal } from '#src/shell/ui/brand/boot-terminal.tsx';
import { BrandAnimationStyles } from '#src/shell/ui/brand/brand-animation-styles.tsx';
import { BrandMark } from '#src/shell/ui/brand/brand-mark.tsx';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import type { ExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { StaticNoise } from '#src/shell/ui/brand/static-noise.tsx';

const TITLES = messageDescriptorMap({
  logout: { id: 'accountExitGate.loggingOut', defaultMessage: 'logging out' },
  switch: { id: 'accountExitGate.switch', defaultMessage: 'switching identities' },
});

/** Types and erases the line below the name. `clip-path` doesn't affect the layout. */
const UNTYPE_CSS = `
@keyframes untype { 0%, 24%, 100% { clip-path: inset(0) } 56%, 74% { clip-path: inset(0 100% 0 0) } }
.untype p:nth-of-type(2) { font-family: var(--mono); animation: untype 3.5s steps(var(--characters)) infinite }
`;

const FIRST_NOISE = 0.12;
const NOISE_PER_STEP = 0.14;
const MAX_NOISE = 0.55;

/** Shows the progress while an account logs out or is switched. */
export function AccountExitScreen({ kind, log, seed }: ExitLog) {
  const { formatMessage } = useAppIntl();
  const still = useReducedMotion();
  const title = formatMessage(TITLES[kind]);
  const settledCount = log.filter(({ status }) => status !== undefined).length;
  return (
    <output className="flex h-full flex-col items-center justify-center gap-6 px-6 text-foreground">
      <BrandAnimationStyles />
      <style>{UNTYPE_CSS}</style>
      <StaticNoise
        level={Math.min(MAX_NOISE, FIRST_NOISE + NOISE_PER_STEP * settledCount)}
        seed={seed}
        signal={log.map(({ id, status }) => `${id}:${status ?? ''}`).join('|')}
      />
      <SarvikCrest size={96} />
      <div className={still ? undefined : 'untype'} style={{ '--characters': title.length } as CSSProperties}>
        <BrandMark tagline={title} />
      </div>
      {log.length > 0 && (
        <div className="mt-3 w-full max-w-84">
          <BootTerminal lines={log} />
        </div>
      )}
    </output>
  );
}
