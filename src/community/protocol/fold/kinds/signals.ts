import { parseJsonObject } from '#src/core/shapes.ts';
import { type EditionLink } from '../../editions/edition-link.ts';
import { perEdition } from '../../editions/per-object.ts';
import { isShallow } from '../../json/is-shallow.ts';
import { EDITION } from '../../kinds.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import type { ControlState } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';
import { PAUSE_SIGNAL, type PauseSignal } from '../pause-signal.ts';

const MAX_PAUSE_SECS = 30 * 86_400;

const readPause = perEdition(({ content, createdAt }): PauseSignal | undefined => {
  const { paused, until, ...rest } = parseJsonObject(content) ?? {};
  if (typeof paused !== 'boolean' || !isShallow(rest)) return undefined;
  if (until === undefined) return { ...rest, paused };
  const isTime = typeof until === 'number' && Number.isInteger(until);
  return isTime && until > 0 && until <= createdAt + MAX_PAUSE_SECS ? { ...rest, paused, until } : undefined;
});

/** Signals that apply to the whole community at present. The only one is the pause. */
export function foldSignals(pass: FoldPass): Partial<ControlState> {
  const mayPause = pass.writtenWith(PERMISSIONS.MANAGE_CHANNELS);
  const isValid = ({ edition }: EditionLink) => readPause(edition) !== undefined;
  const head = pass.headOf(EDITION.signal, pass.source.ids.pause, mayPause, isValid);
  if (!head) return {};
  const { author, edition } = head;
  return { signals: new Map([[PAUSE_SIGNAL, { content: readPause(edition), author, at: edition.createdAt }]]) };
}
