import { Gem } from 'lucide-react';
import { useEffect, useState } from 'react';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { JoinButton } from '#src/discover/join/join-button.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useUploadProfileImage } from '#src/media/upload/use-upload-file.ts';
import { closeFanfare, openFanfare, playFanfare } from '#src/personal/sovra/celebration/fanfare.ts';
import { GiftBox } from '#src/personal/sovra/celebration/gift-box.tsx';
import { SOVRA_DEFAULT_STYLE } from '#src/personal/sovra/looks.ts';
import { parseSovraMembership, sovraFrameStyle, type SovraLook } from '#src/personal/sovra/membership.ts';
import { useSovra } from '#src/personal/sovra/use-sovra.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useIsMounted } from '#src/shell/ui/use-is-mounted.ts';
import { usePickedImage } from '../../profile/edit/use-picked-image.tsx';
import { useMessageWay } from '../../profile/data/use-message-way.ts';
import { SovraStyledName } from '../previews.tsx';
import { useCelebration } from '../use-celebration.tsx';
import { useSelf } from '../use-self.ts';
import { GiftLookPicker } from './gift-look-picker.tsx';
import { GiftProfilePreview } from './gift-profile-preview.tsx';
import { GiftSovraButton } from './gift-sovra-button.tsx';
import { sovraThanks } from './use-sovra-gift.ts';

const MESSAGES = messageDescriptorMap({
  you: { id: 'giftPage.you', defaultMessage: 'You' },
  ownChip: { id: 'giftPage.ownChip', defaultMessage: 'Your gift' },
  chip: { id: 'giftPage.chip', defaultMessage: '{name} sent you a gift' },
  open: { id: 'giftPage.open', defaultMessage: 'Open your gift' },
  ownTitle: { id: 'giftPage.ownTitle', defaultMessage: 'This is what they’ll see' },
  wrappedTitle: { id: 'giftPage.wrappedTitle', defaultMessage: 'You’ve got a gift!' },
  sendIt: { id: 'giftPage.sendIt', defaultMessage: 'Send it to someone' },
  kickerClaimed: { id: 'giftPage.kickerClaimed', defaultMessage: 'You’re officially' },
  kicker: { id: 'giftPage.kicker', defaultMessage: '{name} gifted you' },
  subClaimed: { id: 'giftPage.subClaimed', defaultMessage: 'Everyone sees it now. Don’t forget to say thanks.' },
  subAlready: { id: 'giftPage.subAlready', defaultMessage: 'You’re already Sovra, so pass this one on.' },
  subChoose: { id: 'giftPage.subChoose', defaultMessage: 'Pick your look. Everyone on OSTREL will see it.' },
  claim: { id: 'giftPage.claim', defaultMessage: 'Claim my Sovra' },
  claiming: { id: 'giftPage.claiming', defaultMessage: 'Claiming…' },
  joinToClaim: { id: 'giftPage.joinToClaim', defaultMessage: 'Join OSTREL to claim' },
  thank: { id: 'giftPage.thank', defaultMessage: 'Thank {name}' },
  passItOn: { id: 'giftPage.passItOn', defaultMessage: 'Pass it on' },
  done: { id: 'giftPage.done', defaultMessage: 'Done' },
});

const GIFT_SHAKE_MS = 550;
const GIFT_CLAIM_MIN_MS = 1_200;

interface GiftRevealProps {
  /** The giver. */
  readonly from: Pubkey;
}

/** The wrapped gift, and its content after the visitor has opened it. */
export function GiftReveal({ from }: GiftRevealProps) {
  const { formatMessage } = useAppIntl();
  const [phase, setPhase] = useState<'wrapped' | 'shaking' | 'open'>('wrapped');
  const { celebrate, confetti } = useCelebration();
  const isShown = useIsMounted();
  const giver = useAuthor(from).data;
  const giverName = useProfileDisplayName(giver?.metadata, from);
  const { self } = useSelf(MESSAGES.you);
  const isOwn = self.pubkey === from;
  const canOpen = phase === 'wrapped' && !isOwn;

  const celebrateAloud = (sound: AudioContext | undefined) => {
    if (!isShown()) return closeFanfare(sound);
    if (sound) playFanfare(sound);
    celebrate();
  };
  const unwrap = async () => {
    const sound = openFanfare();
    setPhase('shaking');
    await sleep(GIFT_SHAKE_MS);
    if (isShown()) setPhase('open');
    celebrateAloud(sound);
  };
  return (
    <>
      {confetti}
      <p className="flex max-w-full items-center gap-2 rounded-full bg-background/60 py-1.5 ps-1.5 pe-4">
        <span className="grid flex-none" {...sovraFrameStyle(parseSovraMembership(giver?.metadata)?.frame)}>
          <Avatar shape={getAvatarShape(giver?.metadata)} className="size-7">
            <AvatarImage pubkey={from} src={giver?.metadata?.picture} imeta={giver?.imeta?.picture} />
            <AvatarFallback>
              <AvatarInitial name={giverName} pubkey={from} />
            </AvatarFallback>
          </Avatar>
        </span>
        <span className="truncate">
          {isOwn ? formatMessage(MESSAGES.ownChip) : formatMessage(MESSAGES.chip, { name: <b>{giverName}</b> })}
        </span>
      </p>
      <button
        type="button"
        aria-label={formatMessage(MESSAGES.open)}
        disabled={!canOpen}
        className={cn('rounded-full p-4 transition-[width] duration-700', phase === 'open' ? 'w-36' : 'w-64')}
        onClick={() => void unwrap()}
      >
        <GiftBox open={phase === 'open'} shaking={phase === 'shaking'} />
      </button>
      {phase === 'open' ? (
        <OpenedGift from={from} giverName={giverName} onClaimed={celebrateAloud} />
      ) : (
        <>
          <h1 ref={takeLostFocus} tabIndex={-1} className="text-3xl font-semibold text-balance">
            {formatMessage(isOwn ? MESSAGES.ownTitle : MESSAGES.wrappedTitle)}
          </h1>
          {isOwn ? (
            <GiftSovraButton>{formatMessage(MESSAGES.sendIt)}</GiftSovraButton>
          ) : (
            <Button variant="primary" size="large" disabled={!canOpen} onClick={() => void unwrap()}>
              {formatMessage(MESSAGES.open)}
            </Button>
          )}
        </>
      )}
    </>
  );
}

interface OpenedGiftProps extends GiftRevealProps {
  readonly giverName: string;
  readonly onClaimed: (sound: AudioContext | undefined) => void;
}

/** The visitor chooses a style and accepts the membership. Members can only pass the gift on. */
function OpenedGift({ from, giverName, onClaimed }: OpenedGiftProps) {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { self, sovra, isLoading } = useSelf(MESSAGES.you);
  const [look, setLook] = useState<SovraLook>(SOVRA_DEFAULT_STYLE);
  const [photo, setPhoto] = useState<{ readonly file: File; readonly url: string }>();
  useEffect(() => () => URL.revokeObjectURL(photo?.url ?? ''), [photo]);
  const images = usePickedImage((_, file) => setPhoto({ file, url: URL.createObjectURL(file) }));
  const { upload } = useUploadProfileImage();
  const { publish } = useSovra();
  const [claim, setClaim] = useState<'none' | 'running' | 'done'>('none');
  const thank = useMessageWay(from, { begins: true, text: sovraThanks() });
  const isClaimed = claim === 'done';
  // The profile has the membership shortly before the celebration starts.
  const isMember = sovra !== undefined && claim === 'none';
  const isChoosing = !isClaimed && !isMember;

  const claimNow = async () => {
    setClaim('running');
    const sound = openFanfare();
    const take = async () => {
      const picture = photo && (await upload(photo.file));
      await publish({ since: nowSeconds(), ...look }, { picture });
    };
    try {
      await Promise.all([take(), sleep(GIFT_CLAIM_MIN_MS)]);
    } catch (error) {
      closeFanfare(sound);
      setClaim('none');
      toastFailure(formatMessage(COMMON_MESSAGES.error), error);
      return;
    }
    setClaim('done');
    onClaimed(sound);
  };
  const subtitle = isClaimed ? MESSAGES.subClaimed : isMember ? MESSAGES.subAlready : MESSAGES.subChoose;
  const gem = <Gem aria-hidden className="size-4" />;
  return (
    <div className="grid w-full animate-enter grid-cols-1 justify-items-center gap-5">
      <div className="grid max-w-full justify-items-center gap-1">
        <p className="caps">
          {formatMessage(isClaimed ? MESSAGES.kickerClaimed : MESSAGES.kicker, { name: giverName })}
        </p>
        {/* The button that had the focus is gone after claiming. */}
        <h1 key={claim === 'done' ? 'claimed' : 'offered'} ref={takeLostFocus} tabIndex={-1} className="text-3xl">
          <SovraStyledName name="OSTREL Sovra" style="aurora" />
        </h1>
        <p role="status" className="text-balance">
          {formatMessage(subtitle)}
        </p>
      </div>
      <GiftProfilePreview
        self={self}
        look={isMember ? sovra : look}
        photoUrl={photo?.url}
        onPickPhoto={isChoosing ? () => images.pick('picture') : undefined}
      />
      {images.dialog}
      {isChoosing && <GiftLookPicker look={look} onChange={setLook} />}
      {isChoosing && self.pubkey && (
        <Button
          variant="primary"
          size="large"
          icon={gem}
          busy={claim === 'running'}
          disabled={isLoading}
          onClick={() => void claimNow()}
        >
          {formatMessage(claim === 'running' ? MESSAGES.claiming : MESSAGES.claim)}
        </Button>
      )}
      {isChoosing && !self.pubkey && (
        <JoinButton size="large" icon={gem}>
          {formatMessage(MESSAGES.joinToClaim)}
        </JoinButton>
      )}
      {!isChoosing && (
        <div className="flex flex-wrap justify-center gap-3">
          {thank && (
            <Button variant="secondary" size="large" onClick={thank}>
              {formatMessage(MESSAGES.thank, { name: giverName })}
            </Button>
          )}
          <GiftSovraButton>{formatMessage(MESSAGES.passItOn)}</GiftSovraButton>
          {isClaimed && (
            <Button variant="ghost" size="large" onClick={() => void navigate('/')}>
              {formatMessage(MESSAGES.done)}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
