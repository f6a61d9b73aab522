export interface HomeFacts {
  /** The main chat of the community that this deployment opens, if any. */
  readonly mainChat: string | undefined;
  readonly isSignedIn: boolean;
  /** Whether the user is creating an account, or hasn't finished its profile. */
  readonly isSigningUp: boolean;
  readonly isOnline: boolean;
  readonly dmsDisabled: boolean;
  /** The link that was opened before signing in. */
  readonly wanted?: string | undefined;
  /** What a phone was asked to open before the app was running. */
  readonly launch?: 'unknown' | { readonly route: string };
  /** Messages over Bluetooth, which work without a network. */
  readonly mesh?: 'unknown' | 'available';
}

export type HomePlan = { readonly show: 'splash' | 'blank' | 'signed-out' } | { readonly to: string };

/** What "/" shows, or where it redirects. */
export function planHome(facts: HomeFacts): HomePlan {
  const { mainChat, isSignedIn, isSigningUp, isOnline, dmsDisabled, wanted, launch, mesh } = facts;
  if (launch === 'unknown') return { show: isSignedIn ? 'splash' : 'blank' };
  if (launch) return { to: launch.route };
  if (!isSignedIn || isSigningUp) return { show: 'signed-out' };
  if (wanted) return { to: wanted };
  if (!isOnline && mesh === 'unknown') return { show: 'splash' };
  if (!isOnline && mesh === 'available') return { to: '/mesh' };
  if (mainChat) return { to: mainChat };
  // If direct messages are disabled, their page would redirect back to "/".
  return { to: dmsDisabled ? '/discover' : '/dm' };
}
