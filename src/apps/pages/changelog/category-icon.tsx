import { Hourglass, Plus, RefreshCw, Shield, Trash2, Wrench, type LucideIcon } from 'lucide-react';
import type { CSSProperties } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const LABELS = messageDescriptorMap({
  Added: { id: 'changelogPage.category.added', defaultMessage: 'Added' },
  Changed: { id: 'changelogPage.category.changed', defaultMessage: 'Changed' },
  Deprecated: { id: 'changelogPage.category.deprecated', defaultMessage: 'Deprecated' },
  Removed: { id: 'changelogPage.category.removed', defaultMessage: 'Removed' },
  Fixed: { id: 'changelogPage.category.fixed', defaultMessage: 'Fixed' },
  Security: { id: 'changelogPage.category.security', defaultMessage: 'Security' },
});

type Category = keyof typeof LABELS;

/** The theme determines the lightness of a tint. */
const STYLES: Readonly<Record<Category, readonly [icon: LucideIcon, tint: string]>> = {
  Added: [Plus, 'hsl(160 84% 39%)'],
  Changed: [RefreshCw, 'hsl(217 91% 60%)'],
  Deprecated: [Hourglass, 'hsl(25 95% 53%)'],
  Removed: [Trash2, 'hsl(0 84% 60%)'],
  Fixed: [Wrench, 'hsl(38 92% 50%)'],
  Security: [Shield, 'hsl(271 91% 65%)'],
};

const isCategory = (text: string): text is Category => Object.hasOwn(LABELS, text);

interface CategoryIconProps {
  /** As written in the file, in English. */
  readonly category: string;
  /** Whether it is the first one in its section. Only these can be reached with the keyboard. */
  readonly isFirst: boolean;
}

export function CategoryIcon({ category, isFirst }: CategoryIconProps) {
  const { formatMessage } = useAppIntl();
  const label = isCategory(category) ? formatMessage(LABELS[category]) : category;
  const [Icon, tint] = STYLES[isCategory(category) ? category : 'Changed'];
  return (
    <button
      type="button"
      aria-label={label}
      data-tip={label}
      tabIndex={isFirst ? 0 : -1}
      className="tinted mt-0.5 h-fit cursor-default!"
      style={{ '--tint': tint } as CSSProperties}
    >
      <Icon aria-hidden className="size-4" />
    </button>
  );
}
