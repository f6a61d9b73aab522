// Mini-apps run where browsers take them for the same site as the page, and no two names share one below plain "localhost".

/** The page has this name in browsers. Other programs may not know where it leads, and use "localhost". */
export const SITE_NAME = 'ostrel.localhost';

/** A mini-app can set cookies for the whole site, and a browser sends up to 180 of 4 KB each. */
export const MAX_HEADER_BYTES = 2 ** 20;

/** The same address as browsers have it. */
export const inBrowsers = (address: string): string => address.replace('//localhost:', `//${SITE_NAME}:`);
