export interface HomeFacts {
  /** Of the community that this deployment opens, if it opens one. */
  readonly mainChat: string | undefined;
  readonly isSignedIn: boolean;
  /** A new account is being made, or has not finished its profile. */
  readonly isSigningUp: boolean;
  readonly isOnline: boolean;
  readonly dmsDisabled: boolean;
  /** A link that was opened before signing in. */
  readonly wanted?: string | undefined;
  /** What a phone was asked to open before the program ran. */
  readonly launch?: 'unknown' | { readonly route: string };
  /** Messages over Bluetooth, which need no network. */
  readonly mesh?: 'unknown' | 'available';
}

export type HomePlan = { readonly show: 'splash' | 'blank' | 'signed-out' } | { readonly to: string };

/** Where "/" leads. */
export function planHome(facts: HomeFacts): HomePlan {
  const { mainChat, isSignedIn, isSigningUp, isOnline, dmsDisabled, wanted, launch, mesh } = facts;
  if (launch === 'unknown') return { show: isSignedIn ? 'splash' : 'blank' };
  if (launch) return { to: launch.route };
  if (!isSignedIn || isSigningUp) return { show: 'signed-out' };
  if (wanted) return { to: wanted };
  if (!isOnline && mesh === 'unknown') return { show: 'splash' };
  if (!isOnline && mesh === 'available') return { to: '/mesh' };
  if (mainChat) return { to: mainChat };
  // Direct messages that are switched off lead back to "/".
  return { to: dmsDisabled ? '/discover' : '/dm' };
}
