import { useEffect, useEffectEvent } from 'react';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { APP_VERSION_KEY } from '#src/core/names/storage-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '../routes/router.tsx';
import { ToastAction } from '../ui/toasts/toast-action.tsx';
import { toast } from '../ui/toasts/toast.ts';
import { changelogSummary } from './changelog.ts';

const MESSAGES = messageDescriptorMap({
  whatsNew: { id: 'versionCheck.whatsNew', defaultMessage: "What's new in v{version}" },
  seeAll: { id: 'versionCheck.seeAll', defaultMessage: 'See all' },
  viewChangelog: { id: 'versionCheck.viewChangelog', defaultMessage: 'View changelog' },
});

/** Shows once after an update what is new. */
export function VersionCheck() {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const check = useEffectEvent(async () => {
    const before = readLocal(APP_VERSION_KEY);
    const isKept = writeLocal(APP_VERSION_KEY, __VERSION__);
    if (!isKept || !before || before === __VERSION__) return;
    const notice = toast({
      title: formatMessage(MESSAGES.whatsNew, { version: __VERSION__ }),
      action: (
        <ToastAction altText={formatMessage(MESSAGES.viewChangelog)} onClick={() => void navigate('/changelog')}>
          {formatMessage(MESSAGES.seeAll)}
        </ToastAction>
      ),
    });
    const description = await changelogSummary(__VERSION__);
    if (description) notice.update({ description });
  });
  useEffect(() => void check(), []);
  return null;
}
