/// <reference types="vite/client" />

declare const __BUILD_ID__: string;
declare const __VERSION__: string;
/** Only defined in the service worker: the files of the build. A device only stores the texts of its own language. */
declare const __BUILD__: import('./boot/kept-build.ts').Build & { readonly texts: readonly string[] };
