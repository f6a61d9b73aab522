import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { AppRelease } from '#src/shell/updates/app-releases.ts';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { releaseBadge } from './release-texts.ts';

export const PRERELEASE = messageDescriptor({ id: 'downloadsPage.prerelease', defaultMessage: 'prerelease' });

export function ReleaseBadge({ release }: { readonly release: AppRelease }) {
  const { formatMessage } = useAppIntl();
  const badge = releaseBadge(release, formatMessage(PRERELEASE));
  return badge && <Pill className="lowercase">{badge}</Pill>;
}
