/// <reference types="vite/client" />

declare const __BUILD_ID__: string;
declare const __VERSION__: string;
/** Only in the service worker: what the build consists of. Of its texts, a device keeps those of its own language. */
declare const __BUILD__: import('./boot/kept-build.ts').Build & { readonly texts: readonly string[] };
