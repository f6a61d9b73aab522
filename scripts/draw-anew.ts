// React's compiler keeps each part of a component until something in it changes. That is more script and more memory than
// it is worth where all parts change together: in the rows of a conversation, which are kept as a whole (`memo`), in the
// small things that rows consist of, and in a text box, which changes with each letter. A component without a hook is
// drawn again only when it gets something new, so it gains little either.
import type { Plugin } from 'vite';

const DRAWN_ANEW = [
  /\/src\/chat\/(?:render\/content|timeline\/message|timeline\/list\/dividers|timeline\/panels\/header)\/[^?]*\.tsx$/,
  /\/src\/chat\/(?:composer\/chat-composer|timeline\/panels\/typing-indicator|timeline\/room\/chat-header)\.tsx$/,
  /\/src\/(?:media\/pictures|shell\/ui\/people)\/(?!profile-preview)[^?]*\.tsx$/,
  /\/src\/shell\/ui\/(?:button|icon-button|pill|empty-state|sync-status-ring|channel-sidebar-view|pane-resize-handle)\.tsx$/,
  /\/src\/(?:community\/page\/(?:column\/(?:column-row|column-places|sidebar-footer)|page-header)|shell\/layout\/server-rail|onboarding\/account-menu\/account-[^?]*)\.tsx$/,
];

const HOOK = /\buse(?:[A-Z]\w*)?[(<]/;

/** Leaves such files to React alone. It stands before React's own plugin. */
export function drawAnew(): Plugin {
  return {
    name: 'draw-anew',
    enforce: 'pre',
    // The compiler has read the directive by then.
    config: () => ({ build: { rolldownOptions: { checks: { moduleLevelDirective: false } } } }),
    transform: {
      filter: { id: /\/src\/[^?]*\.tsx?$/ },
      handler(code, id) {
        const hasHook = !id.endsWith('.tsx') || HOOK.test(code);
        if (hasHook && !DRAWN_ANEW.some((files) => files.test(id))) return undefined;
        // On the first line, so that every other line stays where it was.
        return { code: `'use no memo'; ${code}`, map: null };
      },
    },
  };
}
