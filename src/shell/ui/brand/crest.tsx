import type { CSSProperties, ReactNode } from 'react';
import { APP_NAME } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '../cn.ts';
import { CREST_PATH, KEY_BOW_PATH, KEY_SHAFT_PATH, MARK_WAKE_PATHS } from './mark-paths.ts';

const LOGO = { id: 'sarvikCrest.logo', defaultMessage: '{app} logo' };
const SECRET_KEY = { id: 'sarvikCrest.secretKey', defaultMessage: 'Secret key' };

const GLOW = 'drop-shadow(0 8px 24px hsl(var(--primary) / 0.25))';

export interface CrestProps {
  /** In pixels. */
  readonly size?: number;
  readonly className?: string;
}

export function SarvikCrest({ size, className }: CrestProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Box size={size} label={formatMessage(LOGO, { app: APP_NAME })} className={className}>
      <path fill="#000" d="M0 0h128v128H0z" />
      <path fill="#fff" fillRule="evenodd" d={CREST_PATH} />
    </Box>
  );
}

/** Animated: draws itself, then turns like a key in a lock. Needs `BrandAnimationStyles`. */
export function SecretKeyCrest({ size, className }: CrestProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Box size={size} label={formatMessage(SECRET_KEY)} className={cn('overflow-visible', className)}>
      <WakeLines />
      <g className="ostrel-key-turn" style={{ transformOrigin: '64px 30px' }}>
        <DrawnPath d={KEY_BOW_PATH} fillRule="evenodd" />
        <DrawnPath d={KEY_SHAFT_PATH} delay={0.22} />
      </g>
    </Box>
  );
}

interface BoxProps extends CrestProps {
  readonly label: string;
  readonly children: ReactNode;
}

function Box({ size = 132, label, className, children }: BoxProps) {
  return (
    <svg
      viewBox="0 0 128 128"
      role="img"
      aria-label={label}
      width={size}
      height={size}
      className={className}
      style={{ filter: GLOW }}
    >
      {children}
    </svg>
  );
}

export interface DrawnPathProps {
  readonly d: string;
  readonly fillRule?: 'nonzero' | 'evenodd';
  /** In seconds. */
  readonly delay?: number;
}

/** A shape whose outline is drawn before it is filled, with a short glow. */
function DrawnPath({ d, fillRule, delay = 0 }: DrawnPathProps) {
  const shape = { d, fillRule, fill: 'hsl(var(--primary))' };
  return (
    <g style={delayed(delay)}>
      <path {...shape} className="ostrel-sheen" style={{ filter: 'drop-shadow(0 0 10px hsl(var(--primary) / 0.6))' }} />
      <path {...shape} className="ostrel-ink" />
      <path
        d={d}
        className="ostrel-trace"
        fill="none"
        stroke="hsl(var(--primary))"
        strokeWidth={2}
        strokeLinecap="round"
        strokeLinejoin="round"
        pathLength={1}
        strokeDasharray={1}
      />
    </g>
  );
}

const WakeLines = () =>
  MARK_WAKE_PATHS.map((d, at) => (
    <path
      key={d}
      d={d}
      fill="hsl(var(--accent2, 180 90% 55%))"
      className="ostrel-sweep"
      style={{ transformBox: 'fill-box', transformOrigin: 'center', ...delayed(at * 0.07) }}
    />
  ));

const delayed = (seconds: number): CSSProperties => ({ '--delay': `${seconds}s` }) as CSSProperties;
