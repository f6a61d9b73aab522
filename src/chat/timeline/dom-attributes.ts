// Attributes by which parts of a conversation find each other on the page. Their names stand here and nowhere else; in
// JSX they are spread: <div {...{ [EVENT_ID]: message.id }}>.

/** The id of the message that an element shows. */
export const EVENT_ID = 'data-event-id';
/** When the message that an element shows disappears, in Unix seconds. */
export const EXPIRES_AT = 'data-expires-at';
/** The key of a row; while rows come and go above it, such a row keeps its place. */
export const SCROLL_ANCHOR = 'data-scroll-anchor';
/** What a message says. It keeps its place while the name above it comes or goes. */
export const MESSAGE_TEXT = 'data-message-text';
/** Set on a row once it has been on the screen for two frames. */
export const SETTLED = 'data-settled';
/** A row that can be chosen while several messages are being selected. */
export const SELECTABLE_MESSAGE = 'data-selectable-message';
/** The bar of actions that shows while the pointer is over a message. */
export const MESSAGE_ACTIONS = 'data-message-actions';

/** The body of a message, whose text can be quoted. The next three stand on the same element. */
export const QUOTE_SOURCE = 'data-quote-source';
export const QUOTE_EVENT = 'data-quote-event';
/** Tells apart two places that show one message. */
export const QUOTE_KEY = 'data-quote-key';
/** Present where a quote can be answered with. */
export const QUOTE_ENABLED = 'data-quote-enabled';
export const QUOTE_BUTTON = 'data-quote-button';
/** Content of a message that is no part of its text. */
export const QUOTE_SKIP = 'data-quote-skip';
/** A drawn formula, with its text as it was written. */
export const MATH_SOURCE = 'data-math-source';
/** The address that a link is copied with when it shows another text. */
export const COPY_URL = 'data-copy-url';
/** What a viewer over the page shows. */
export const LIGHTBOX_CONTENT = 'data-lightbox-content';
