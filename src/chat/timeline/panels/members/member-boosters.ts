import { createContext, type CSSProperties } from 'react';

/** The members who recommend their community on Discover. Whoever knows them fills it. */
export const MemberBoostersContext = createContext<ReadonlySet<string>>(new Set());

/** The colour of everything about boosts, for what is `tinted`. */
export const BOOST_TINT = { '--tint': '#ff73fa' } as CSSProperties;
