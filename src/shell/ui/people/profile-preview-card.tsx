// A person's small card, which opens on their name or face. A screen has hundreds of these and one card, so a trigger costs
// no more than its handlers.
import {
  cloneElement,
  createContext,
  Suspense,
  useContext,
  useRef,
  useState,
  type FocusEvent,
  type HTMLAttributes,
  type MouseEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
} from 'react';
import { checkUserBlocklist, isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { NostrContext } from '#src/core/relay/nostr-provider.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useOpenProfile } from '#src/shell/routes/use-open-profile.ts';
import { OptionalPart } from '../parts/optional-part.tsx';
import { PopoverOnDemand } from '../overlays/popover-on-demand.tsx';
import { Spinner } from '../status/spinner.tsx';

const PROFILE = { id: 'profilePreviewCard.label', defaultMessage: 'Profile' };

export interface ProfileCardBodyProps {
  readonly pubkey: Pubkey;
  /** For everything in the card that leads elsewhere. */
  readonly onClose: () => void;
}

/** Draws what is in the card. The layout fills it in. */
export const ProfileCardContext = createContext<(props: ProfileCardBodyProps) => ReactNode>(() => null);

/** Fetches what the card of a person needs at once. The layout fills it in. */
export const ProfileCardAheadContext = createContext<(pubkey: string) => void>(() => {});

interface Cards {
  readonly open: (trigger: HTMLElement, pubkey: Pubkey) => void;
  /** Somebody is about to open a card. */
  readonly approach: (pubkey: string) => void;
}

const CardsContext = createContext<Cards | undefined>(undefined);

/** Holds the one card of everybody inside. A place that knows more about its people has a provider of its own. */
export function ProfileCardProvider({ children }: { readonly children: ReactNode }) {
  const { formatMessage } = useAppIntl();
  const drawBody = useContext(ProfileCardContext);
  const fetchAhead = useContext(ProfileCardAheadContext);
  const anchor = useRef<HTMLElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [pubkey, setPubkey] = useState<Pubkey>();
  const nostr = useContext(NostrContext)?.nostr;
  const openProfile = useOpenProfile();
  const isBlocked = useUserBlockedPredicate();
  // The operator's answer can come while the card is open.
  if (isOpen && pubkey && isBlocked(pubkey)) setOpen(false);
  const approach = (person: string) => {
    if (nostr) void checkUserBlocklist(nostr, person);
    fetchAhead(person);
  };
  const cards: Cards = {
    approach,
    open: (trigger, person) => {
      // The profile says that there is nothing to see.
      if (isUserBlocked(person)) return openProfile(person);
      approach(person);
      anchor.current = trigger;
      setPubkey(person);
      setOpen(true);
    },
  };
  return (
    <CardsContext value={cards}>
      {children}
      {pubkey && (
        <PopoverOnDemand
          anchor={anchor}
          // The press that leaves one card doesn't open the next.
          modal
          open={isOpen}
          onOpenChange={setOpen}
          align="start"
          sideOffset={8}
          aria-label={formatMessage(PROFILE)}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            anchor.current?.focus({ preventScroll: true });
          }}
          // It makes way for what it has opened, which stands after it in the page, not for the sheet below it.
          className="w-72 p-0 in-[:has(~.overlay,~[data-lightbox-content],~*_[data-lightbox-content])]:invisible"
        >
          <OptionalPart>
            <Suspense fallback={<CardPlace />}>{drawBody({ pubkey, onClose: () => setOpen(false) })}</Suspense>
          </OptionalPart>
        </PopoverOnDemand>
      )}
    </CardsContext>
  );
}

/** As high as most cards, so that the card finds its place on the screen before its content is there. */
const CardPlace = () => (
  <div className="grid h-72 place-items-center">
    <Spinner className="size-5" />
  </div>
);

export interface ProfilePreviewCardProps {
  readonly pubkey: string;
  /** One button or link. It may keep the click to itself by preventing its default. */
  readonly children: ReactElement<HTMLAttributes<HTMLElement>>;
}

/** Makes the element inside open the person's card. */
export function ProfilePreviewCard({ children, pubkey }: ProfilePreviewCardProps) {
  const cards = useContext(CardsContext);
  const { onClick, onFocus, onPointerEnter } = children.props;
  return cloneElement(children, {
    'aria-haspopup': 'dialog',
    onPointerEnter: (event: PointerEvent<HTMLElement>) => {
      onPointerEnter?.(event);
      cards?.approach(pubkey);
    },
    onFocus: (event: FocusEvent<HTMLElement>) => {
      onFocus?.(event);
      cards?.approach(pubkey);
    },
    onClick: (event: MouseEvent<HTMLElement>) => {
      onClick?.(event);
      if (!event.defaultPrevented) cards?.open(event.currentTarget, pubkey as Pubkey);
    },
  });
}
