import { Blocks } from 'lucide-react';
import { useContext, type ReactNode } from 'react';
import { SANDBOX_DOMAIN } from '#src/core/config/build-config.ts';
import { downloadFileName } from '#src/core/media/file-names.ts';
import { WEBXDC_MIME } from '#src/core/media/file-types.ts';
import { webxdcUrlRealtimeTopic } from '#src/core/realtime-topic.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { FILE_CARD_CLASS, FileAttachmentCard, FileCardContent } from '#src/media/files/file-attachment-card.tsx';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import type { FileToken } from '#src/chat/render/text/types.ts';
import { AppsContext, type MiniApp, type MiniApps } from '#src/chat/timeline/room/apps-context.ts';
import {
  chatScopeKey,
  type MessageHome,
  MessageHomeContext,
  useChatScope,
} from '#src/chat/timeline/room/chat-scope.ts';

const MESSAGES = messageDescriptorMap({
  defaultName: { id: 'xdcAttachment.defaultName', defaultMessage: 'Webxdc app' },
  kind: { id: 'xdcAttachment.kind', defaultMessage: 'Webxdc app' },
  launch: { id: 'xdcAttachment.launch', defaultMessage: 'Launch' },
  open: { id: 'xdcAttachment.open', defaultMessage: 'Open' },
});

export interface WebxdcAttachmentCardProps extends Pick<
  FileToken,
  'encryption' | 'fallbacks' | 'name' | 'size' | 'summary' | 'topic' | 'url'
> {
  /** `undefined` while the sender's media is held. */
  readonly icon: string | undefined;
  readonly messageId: string;
  readonly channelId: string | undefined;
}

/**
 * A mini-app in a message. It only starts in its own conversation: anywhere else, people who can't read the message
 * could see what is done in the app. If that conversation can't be opened, or this deployment doesn't host mini-apps,
 * the app can be saved.
 */
export function WebxdcAttachmentCard(props: WebxdcAttachmentCardProps) {
  const { channelId, icon, messageId, name, summary, topic, ...file } = props;
  const { formatMessage } = useAppIntl();
  const apps = useContext(AppsContext);
  const home = useMessageHome(channelId);
  const glyph = <Blocks aria-hidden className="size-5" />;
  const title = summary || formatMessage(MESSAGES.defaultName);
  const kind = formatMessage(MESSAGES.kind);
  // If the app is encrypted, its icon is too, and can't be shown directly.
  const picture =
    icon && !file.encryption?.algorithm ? (
      <FallbackImage src={icon} alt="" className="size-full rounded-md object-cover" fallback={glyph} />
    ) : (
      glyph
    );
  if (apps && home && SANDBOX_DOMAIN) {
    const { encryption, url } = file;
    const sessionId = topic || webxdcUrlRealtimeTopic(url, messageId);
    return (
      <div className={FILE_CARD_CLASS}>
        <FileCardContent icon={picture} title={title} details={kind} />
        <LaunchButton {...{ apps, home, sessionId }} app={{ type: 'webxdc', url, name: title, encryption }} />
      </div>
    );
  }
  return (
    <FileAttachmentCard
      {...file}
      mime={WEBXDC_MIME}
      name={name ?? downloadFileName(file.url, WEBXDC_MIME)}
      title={title}
      kind={kind}
      icon={picture}
    />
  );
}

function useMessageHome(channelId: string | undefined): MessageHome | undefined {
  const scope = useChatScope();
  const homeOf = useContext(MessageHomeContext);
  return channelId === undefined ? scope && { scope, open: () => {} } : homeOf(channelId);
}

interface LaunchButtonProps {
  readonly apps: MiniApps;
  readonly home: MessageHome;
  readonly sessionId: string;
  readonly app: MiniApp;
}

function LaunchButton({ app, apps: { activeApp, launchApp }, home, sessionId }: LaunchButtonProps): ReactNode {
  const { formatMessage } = useAppIntl();
  const here = useChatScope();
  const homeKey = chatScopeKey(home.scope);
  const isHere = here !== undefined && chatScopeKey(here) === homeKey;
  const isRunning =
    activeApp?.app.type === 'webxdc' && activeApp.sessionId === sessionId && chatScopeKey(activeApp.scope) === homeKey;
  const isShown = isRunning && isHere;
  const launch = () => {
    if (isShown) return;
    if (!isHere) home.open();
    launchApp(home.scope, app, sessionId);
  };
  return (
    // Not `disabled`, because the button would lose the focus that it got when it was pressed.
    <Button aria-disabled={isShown} onClick={launch}>
      {formatMessage(isRunning ? MESSAGES.open : MESSAGES.launch)}
    </Button>
  );
}
