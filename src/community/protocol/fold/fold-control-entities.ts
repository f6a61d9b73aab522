import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { EditionGroups } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import type { Hex64 } from '../types.ts';
import { FoldPass, type FoldSource, type FoldStep } from './fold-pass.ts';
import { foldBanList } from './kinds/ban-list.ts';
import { foldCategories } from './kinds/categories.ts';
import { foldChannelSyncs } from './kinds/channel-syncs.ts';
import { foldChannels } from './kinds/channels.ts';
import { foldInviteLinks } from './kinds/invite-links.ts';
import { foldMetadata } from './kinds/metadata.ts';
import { foldOverwrites } from './kinds/overwrites.ts';
import { foldPins } from './kinds/pins.ts';
import { foldRoster } from './kinds/roster.ts';
import { foldSignals } from './kinds/signals.ts';
import { foldWriterLogs } from './kinds/writer-logs.ts';

/** In order: each step uses the results of those before it. */
const STEPS: readonly FoldStep[] = [
  foldRoster,
  foldMetadata,
  foldChannels,
  foldBanList,
  foldInviteLinks,
  foldPins,
  foldSignals,
  foldWriterLogs,
  foldOverwrites,
  foldChannelSyncs,
  foldCategories,
];

/** Runs every step once. */
export function foldControlEntities(
  source: FoldSource,
  working: EditionGroups = source.groups,
  excluded: ReadonlySet<Pubkey> = new Set(),
): FoldPass {
  const pass = new FoldPass(source, working, excluded);
  for (const step of STEPS) pass.state = { ...pass.state, ...step(pass) };
  return pass;
}

/** Marks the entities of which editions must be missing. */
export function noteMissing(pass: FoldPass): void {
  const { heads, incomplete, source, state, working } = pass;
  const held = new Set<Hex64>();
  for (const entities of working.values()) {
    for (const [entity, links] of entities) {
      held.add(entity);
      const head = heads.get(entity);
      if (!head || !links[0] || links[0].version <= head.version) continue;
      const newer = links.filter(({ version }) => version > head.version);
      const hashes = new Set(links.map(({ hash }) => hash));
      const lacksParent = ({ prev }: EditionLink) => prev !== undefined && !hashes.has(prev);
      // Keys aren't rotated while editions are missing, so a banned member could block that by citing one that never
      // existed.
      const isAwaited = (link: EditionLink) => !state.banned.has(link.author) && pass.isPermitted(link);
      if (newer.some((link) => lacksParent(link) && isAwaited(link))) incomplete.add(entity);
    }
  }
  for (const entity of source.floors.keys()) if (!held.has(entity)) incomplete.add(entity);
}
