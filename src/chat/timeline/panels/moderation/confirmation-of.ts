import type { ComponentType } from 'react';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ModerationConfirmation } from './types.ts';

export interface ConfirmationTexts {
  readonly title: MessageDescriptor;
  readonly confirmLabel: MessageDescriptor;
  /** Consequences of the action, shown in this order. */
  readonly [consequence: string]: MessageDescriptor;
}

/** In the current language. */
export const confirmationOf = (
  icon: ComponentType,
  { title, confirmLabel, ...consequences }: ConfirmationTexts,
): ModerationConfirmation => ({
  title: translate(title),
  icon,
  confirmLabel: translate(confirmLabel),
  consequences: Object.values(consequences).map((text) => translate(text)),
});
