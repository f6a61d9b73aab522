// Mini-apps need a domain that browsers treat as the same site as the page's. Directly below `localhost`, each name is
// a site of its own.

/** The page's host name in browsers. Other programs may not be able to resolve it, and use `localhost`. */
export const SITE_NAME = 'ostrel.localhost';

/** Mini-apps can set cookies for the whole site, and browsers send up to 180 of 4 KB each. */
export const MAX_HEADER_BYTES = 2 ** 20;

/** The same URL with the host name for browsers. */
export const inBrowsers = (address: string): string => address.replace('//localhost:', `//${SITE_NAME}:`);
