import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { ImportFromDiscordButton } from '../add/import-from-discord-button.tsx';

const MESSAGES = messageDescriptorMap({
  heading: { id: 'createCommunityCard.heading', defaultMessage: 'create your own' },
  subtitle: {
    id: 'createCommunityCard.subtitle',
    defaultMessage: 'An encrypted community that runs without a server.',
  },
  body: {
    id: 'createCommunityCard.body',
    defaultMessage: "Yours in seconds. Invite people when you're ready.",
  },
  create: { id: 'createCommunityCard.createCommunity', defaultMessage: 'Create community' },
});

const AddDialog = lazyPart('elsewhere', async () => (await import('../add/add-dialog.tsx')).AddDialog);

/** The first card of Discover: creates a community, or joins one with an invite. */
export function CreateCommunityCard() {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const navigate = useNavigate();
  const [isAdding, setAdding] = useState(false);
  const close = () => setAdding(false);
  return (
    <section
      aria-label={formatMessage(MESSAGES.heading)}
      className="flex flex-col overflow-hidden rounded-lg border border-line bg-card"
    >
      <div
        aria-hidden
        className="grid h-24 flex-none place-items-center"
        style={{ backgroundImage: 'radial-gradient(closest-side, hsl(var(--primary) / 0.18), transparent)' }}
      >
        <SarvikCrest size={64} />
      </div>
      <div className="flex flex-1 flex-col gap-2.5 p-3">
        <div>
          <h2 className="chrome-title">{formatMessage(MESSAGES.heading)}</h2>
          <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.subtitle)}</p>
        </div>
        <p className="text-sm">{formatMessage(MESSAGES.body)}</p>
        <div className="mt-auto grid gap-2">
          <Button
            variant="primary"
            size="small"
            {...wayTo(AddDialog)}
            onClick={() => (user ? setAdding(true) : void navigate('/'))}
          >
            {formatMessage(MESSAGES.create)}
          </Button>
          <ImportFromDiscordButton size="small" />
        </div>
      </div>
      {isAdding && (
        <AskedPart onFailure={close}>
          <AddDialog onClose={close} />
        </AskedPart>
      )}
    </section>
  );
}
