// A person's profile card, which opens from their name or avatar. A screen has hundreds of triggers but only one card,
// so a trigger consists only of event handlers.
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
  /** Call this when something in the card navigates elsewhere. */
  readonly onClose: () => void;
}

/** Renders the content of the card. Provided by the layout. */
export const ProfileCardContext = createContext<(props: ProfileCardBodyProps) => ReactNode>(() => null);

/** Preloads the data that a person's card needs immediately. Provided by the layout. */
export const ProfileCardAheadContext = createContext<(pubkey: string) => void>(() => {});

interface Cards {
  readonly open: (trigger: HTMLElement, pubkey: Pubkey) => void;
  /** Called when the user is about to open a card. */
  readonly approach: (pubkey: string) => void;
}

const CardsContext = createContext<Cards | undefined>(undefined);

/**
 * Provides one shared card for everything inside. Places with additional information about people use their own
 * provider.
 */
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
  // The operator's blocklist may respond while the card is open.
  if (isOpen && pubkey && isBlocked(pubkey)) setOpen(false);
  const approach = (person: string) => {
    if (nostr) void checkUserBlocklist(nostr, person);
    fetchAhead(person);
  };
  const cards: Cards = {
    approach,
    open: (trigger, person) => {
      // The profile page explains that the account is unavailable.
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
          // Modal, so that the press that closes one card doesn't open another.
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
          // Below overlays that it has opened, which follow it in the DOM, but above the sheet that contains the
          // trigger.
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

/** As high as most cards, so that the popover is positioned correctly before its content has loaded. */
const CardPlace = () => (
  <div className="grid h-72 place-items-center">
    <Spinner className="size-5" />
  </div>
);

export interface ProfilePreviewCardProps {
  readonly pubkey: string;
  /** A single button or link. Its click handler can call `preventDefault` to keep the card from opening. */
  readonly children: ReactElement<HTMLAttributes<HTMLElement>>;
}

/** Makes the child element open the person's card. */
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
