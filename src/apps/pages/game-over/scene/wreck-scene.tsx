import type { CSSProperties } from 'react';
import { MARK_CHEVRON_PATH, MARK_SAIL_PATH, MARK_WAKE_PATHS } from '#src/shell/ui/brand/mark-paths.ts';
import { BOLT, BOLT_BRANCH, EMBERS, RAYS, SHARDS, SKY_TOP, SPARKS, STRIKE, WATERLINE, type Shard } from './shapes.ts';

const GOLD = '#ffd76a';
const CREAM = '#fffbe8';
const ORANGE = '#ff8a3d';
const MARK = 'hsl(var(--primary))';
const WAKE = 'hsl(var(--accent2, 180 90% 55%))';

const SMOKE_X = [46, 58, 70, 82];

const styled = (values: Readonly<Record<string, string | number>>): CSSProperties => values as CSSProperties;

/** The logo at sea, until lightning strikes it. `game-over.css` has the timing. */
export const WreckScene = () => (
  <svg aria-hidden viewBox="-40 -72 208 200" className="relative block w-full overflow-visible">
    <Gradients />
    <g className="wreck-rays">
      {RAYS.map((path) => (
        <path key={path} d={path} fill="url(#wreck-ray)" />
      ))}
    </g>
    <path
      d={`M58 ${SKY_TOP}H70L92 ${WATERLINE}H36Z`}
      fill="url(#wreck-pillar)"
      filter="url(#wreck-blur)"
      className="wreck-pillar"
    />
    <ellipse cx={64} cy={104} rx={44} ry={10} fill="url(#wreck-fire)" className="wreck-fire" />
    <WakeHalf side="left" />
    <WakeHalf side="right" />
    {SMOKE_X.map((x, at) => (
      <circle
        key={x}
        cx={x}
        cy={96}
        r={7}
        fill="url(#wreck-smoke)"
        className="wreck-smoke"
        style={{ transformOrigin: `${x}px 96px`, animationDelay: `${(1.4 + 1.1 * at).toFixed(1)}s` }}
      />
    ))}
    <g fill={MARK} className="wreck-intact">
      <path d={MARK_SAIL_PATH} />
      <path d={MARK_CHEVRON_PATH} />
    </g>
    <g fill={MARK} className="wreck-pieces">
      {[0, 1, 2].map((group) => (
        <g
          key={group}
          className="wreck-drift"
          style={{ animationDuration: `${3.2 + 0.6 * group}s`, animationDelay: `${2.9 + 0.4 * group}s` }}
        >
          {SHARDS.map((shard, at) => at % 3 === group && <SailShard key={shard.path} shard={shard} />)}
        </g>
      ))}
      <path d={MARK_CHEVRON_PATH} className="wreck-chevron" />
    </g>
    <Lightning path={BOLT} width={1} fromSecs={0.86} />
    <Lightning path={BOLT_BRANCH} width={0.6} fromSecs={0.92} />
    <circle cx={STRIKE.x} cy={STRIKE.y} r={12} fill="url(#wreck-flash)" className="wreck-flash" />
    {[CREAM, GOLD].map((colour, at) => (
      <circle
        key={colour}
        cx={STRIKE.x}
        cy={STRIKE.y}
        r={10}
        fill="none"
        stroke={colour}
        strokeWidth={2}
        vectorEffect="non-scaling-stroke"
        className="wreck-ring"
        style={{ animationDelay: `${1 + 0.12 * at}s` }}
      />
    ))}
    {SPARKS.map(({ isCream, path, secs }) => (
      <path
        key={path}
        d={path}
        pathLength={1}
        stroke={isCream ? CREAM : GOLD}
        strokeWidth={1.3}
        strokeLinecap="round"
        strokeDasharray="0.14 2"
        className="wreck-spark"
        style={{ animationDuration: `${secs.toFixed(2)}s` }}
      />
    ))}
    {EMBERS.map(({ fromSecs, isGold, rise, secs, x, y }) => (
      <circle
        key={x}
        cx={x.toFixed(2)}
        cy={y.toFixed(2)}
        r={0.9}
        fill={isGold ? GOLD : ORANGE}
        className="wreck-ember"
        style={styled({
          '--rise': `${rise.toFixed(1)}px`,
          animationDuration: `${secs.toFixed(2)}s`,
          animationDelay: `${fromSecs.toFixed(2)}s`,
        })}
      />
    ))}
  </svg>
);

const Gradients = () => (
  <defs>
    <linearGradient id="wreck-ray" gradientUnits="userSpaceOnUse" x1={0} x2={0} y1={SKY_TOP} y2={WATERLINE}>
      <stop stopColor={GOLD} stopOpacity={0.5} />
      <stop offset={1} stopColor={GOLD} stopOpacity={0} />
    </linearGradient>
    <linearGradient id="wreck-pillar" x1={0} x2={0} y1={0} y2={1}>
      <stop stopColor={CREAM} stopOpacity={0.95} />
      <stop offset={0.55} stopColor={GOLD} stopOpacity={0.55} />
      <stop offset={1} stopColor={GOLD} stopOpacity={0} />
    </linearGradient>
    <filter id="wreck-blur" x="-50%" width="200%">
      <feGaussianBlur stdDeviation={4} />
    </filter>
    <radialGradient id="wreck-fire">
      <stop stopColor={ORANGE} stopOpacity={0.7} />
      <stop offset={1} stopColor={ORANGE} stopOpacity={0} />
    </radialGradient>
    <radialGradient id="wreck-smoke">
      <stop stopColor="hsl(var(--muted-foreground))" stopOpacity={0.5} />
      <stop offset={1} stopColor="hsl(var(--muted-foreground))" stopOpacity={0} />
    </radialGradient>
    <radialGradient id="wreck-flash">
      <stop stopColor={CREAM} />
      <stop offset={0.4} stopColor={GOLD} stopOpacity={0.8} />
      <stop offset={1} stopColor={GOLD} stopOpacity={0} />
    </radialGradient>
    <clipPath id="wreck-sail">
      <path d={MARK_SAIL_PATH} />
    </clipPath>
    <clipPath id="wreck-left">
      <path d="M0 96H64.1V128H0Z" />
    </clipPath>
    <clipPath id="wreck-right">
      <path d="M64 96H128V128H64Z" />
    </clipPath>
  </defs>
);

const WakeHalf = ({ side }: { readonly side: 'left' | 'right' }) => (
  <g fill={WAKE} className="wreck-wake" style={styled({ '--apart': side === 'left' ? '-7px' : '7px' })}>
    <g clipPath={`url(#wreck-${side})`}>
      {MARK_WAKE_PATHS.map((path) => (
        <path key={path} d={path} />
      ))}
    </g>
  </g>
);

const SailShard = ({ shard }: { readonly shard: Shard }) => (
  <g
    className="wreck-shard"
    style={styled({
      transformOrigin: `${shard.centre.x.toFixed(2)}px ${shard.centre.y.toFixed(2)}px`,
      animationDelay: `${(1 + shard.delaySecs).toFixed(2)}s`,
      '--peak-x': `${shard.peak.x.toFixed(1)}px`,
      '--peak-y': `${shard.peak.y.toFixed(1)}px`,
      '--peak-turn': `${shard.peakTurn.toFixed()}deg`,
      '--end-x': `${shard.end.x.toFixed(1)}px`,
      '--end-y': `${shard.end.y.toFixed(1)}px`,
      '--end-turn': `${shard.endTurn.toFixed()}deg`,
      '--fades': shard.isGone ? 1 : 0,
    })}
  >
    <path d={shard.path} clipPath="url(#wreck-sail)" />
  </g>
);

interface LightningProps {
  readonly path: string;
  /** Relative to the main stroke. */
  readonly width: number;
  readonly fromSecs: number;
}

const Lightning = ({ fromSecs, path, width }: LightningProps) => (
  <g
    fill="none"
    strokeLinecap="round"
    strokeLinejoin="round"
    strokeDasharray={1}
    className="wreck-bolt"
    style={{ animationDelay: `${fromSecs}s` }}
  >
    <path d={path} pathLength={1} stroke={GOLD} strokeWidth={7 * width} strokeOpacity={0.55} />
    <path d={path} pathLength={1} stroke={CREAM} strokeWidth={2 * width} />
  </g>
);
