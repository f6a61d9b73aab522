import { createContext, type CSSProperties } from 'react';

/** Members who recommend their community on Discover. The community's page provides them. */
export const MemberBoostersContext = createContext<ReadonlySet<string>>(new Set());

/** The colour of everything related to boosts, for elements with the class `tinted`. */
export const BOOST_TINT = { '--tint': '#ff73fa' } as CSSProperties;
