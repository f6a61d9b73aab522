import { useState } from 'react';
import type { MessageAction } from '../../message/types.ts';

/** The actions of the first render. Those that become available later would move the others under the finger. */
export function useFirstActions(actions: readonly MessageAction[]): readonly MessageAction[] {
  const [ids] = useState(() => new Set(actions.map(({ id }) => id)));
  return actions.filter(({ id }) => ids.has(id));
}
