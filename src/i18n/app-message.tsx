'use no memo';

import type { ReactNode } from 'react';
import type { RichValues } from './app-intl.ts';
import type { MessageDescriptor } from './message-descriptor.ts';
import { useAppIntl } from './use-app-intl.ts';

interface AppMessageProps extends MessageDescriptor {
  readonly values?: RichValues;
  /** Renders the parts of the text. */
  readonly children?: (parts: ReactNode[]) => ReactNode;
}

/** A text as an element. Functions among the values render its tags: `values={{ b: (parts) => <b>{parts}</b> }}`. */
export function AppMessage({ id, defaultMessage, description, values, children }: AppMessageProps) {
  const { formatMessage } = useAppIntl();
  const text = formatMessage({ id, defaultMessage, description }, values ?? {});
  const parts: ReactNode[] = Array.isArray(text) ? text : [text];
  return children ? children(parts) : <>{parts}</>;
}
