import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { RelaysSection } from './relays-section.tsx';
import { VoiceServersSection } from './voice-servers-section.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'communitySettingsView.history.title', defaultMessage: 'History' },
  description: {
    id: 'communitySettingsView.history.description',
    defaultMessage:
      'Read every channel across all relays, save it to your local store, and export a self-contained HTML copy that opens as a mini-OSTREL.',
  },
  button: { id: 'communitySettingsView.history.button', defaultMessage: 'Verify & export history' },
});

/** The community's relays, its voice servers and its history. */
export function NetworkTab() {
  return (
    <div className="grid grid-cols-1 gap-8">
      <RelaysSection />
      <VoiceServersSection />
      <HistorySection />
    </div>
  );
}

function HistorySection() {
  const { formatMessage } = useAppIntl();
  const { communityId } = useCommunityPage();
  const navigate = useNavigate();
  return (
    <section aria-label={formatMessage(MESSAGES.title)} className="grid grid-cols-1 justify-items-start gap-3">
      <h2 className="font-semibold">{formatMessage(MESSAGES.title)}</h2>
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.description)}</p>
      <Button onClick={() => void navigate(`/c/${encodeURIComponent(communityId)}/history`)}>
        {formatMessage(MESSAGES.button)}
      </Button>
    </section>
  );
}
