// Stands in for the two GIF search services. It answers requests for each in that service's format.
import { createRequire } from 'node:module';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';

// Node can't import this package's named exports.
const { GIFEncoder } = createRequire(import.meta.url)('gifenc') as typeof import('gifenc');

export interface GifServer {
  readonly url: string;
  /** The requested paths with their queries. */
  readonly requests: readonly string[];
  /** The ids of the GIFs that were reported as sent. */
  readonly shared: readonly string[];
  close(): Promise<void>;
}

/**
 * The literal mixes strings and numbers, so TypeScript sees each field as either one, and `String`
 * and `Number` narrow the types again. The hue comes from the position: twelve entries at 30
 * degrees each give 0 for the first and 330 for the last. A thirteenth would repeat the colour of
 * the first.
 */
const GIFS = [
  ['dancing-cat', 'Dancing cat', 200, 200],
  ['rain-on-the-roof', 'Rain on the roof', 240, 160],
  ['long-wave', 'Long wave', 320, 120],
  ['tall-antenna', 'Tall antenna', 120, 240],
  ['cat-nap', 'Cat nap', 220, 180],
  ['good-morning', 'Good morning', 200, 160],
  ['applause', 'Applause', 180, 180],
  ['satellite', 'Satellite', 240, 200],
  ['coffee', 'Coffee', 160, 200],
  ['moon', 'Moon', 200, 200],
  ['static', 'Static', 220, 140],
  ['bye', 'Bye', 200, 150],
].map(([id, title, width, height], at) => ({
  id: String(id),
  title: String(title),
  width: Number(width),
  height: Number(height),
  hue: at * 30,
}));
type ServedGif = (typeof GIFS)[number];

/** Uses a free port if none is given. */
export async function startGifServer({ port = 0 }: { readonly port?: number } = {}): Promise<GifServer> {
  const requests: string[] = [];
  const shared: string[] = [];
  const server = createServer((request, response) => {
    // `answer` is async, so a failure in it, such as a body that isn't JSON, arrives as a rejected
    // promise. Without this catch, it would be an unhandled rejection, and the client would wait
    // for a response.
    answer(request, response).catch(() => response.writeHead(500).end());
  });
  // A port that is in use is reported by an `error` event and not by an exception, hence the
  // `reject`.
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  // The port can be read only after the server listens. If `port` is 0, this is where the chosen
  // number becomes known.
  const url = `http://localhost:${(server.address() as AddressInfo).port}`;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Set before any branch, so that the preflight response, the 404 and the 500 carry these
    // headers too.
    response.setHeader('Access-Control-Allow-Origin', '*');
    response.setHeader('Access-Control-Allow-Headers', '*');
    response.setHeader('Cross-Origin-Resource-Policy', 'cross-origin');
    // Preflight requests are answered before the next line, which keeps them out of `requests`.
    if (request.method === 'OPTIONS') return void response.writeHead(204).end();
    requests.push(request.url ?? '');
    const { pathname, searchParams } = new URL(request.url ?? '/', url);
    // `media` is undefined for other paths. No GIF has that id, so `find` returns nothing and the
    // checks below go on. An unknown id takes the same way and ends at the 404.
    const media = /^\/media\/([^/]+)\/original\.gif$/.exec(pathname)?.[1];
    const gif = GIFS.find(({ id }) => id === media);
    if (gif) return void response.setHeader('Content-Type', 'image/gif').end(drawGif(gif));

    const sharedId = /\/gifs\/share\/([^/]+)$/.exec(pathname)?.[1];
    if (sharedId) {
      const { customer_id: customer } = (await json(request)) as { readonly customer_id?: string };
      // The request succeeds without a `customer_id` too, but then the id isn't recorded in
      // `shared`.
      if (customer) shared.push(sharedId);
      return sendJson(response, { result: true });
    }
    // Without `q` the query is empty, and every title includes an empty string, so all GIFs are
    // returned. The query `CAT` finds "Dancing cat" and "Cat nap".
    const query = searchParams.get('q')?.toLowerCase() ?? '';
    const found = GIFS.filter(({ title }) => title.toLowerCase().includes(query));
    // Here one path segment and `gifs` stand between `v1` and the action. In the other format the
    // action follows `v1` directly, so no path matches both.
    if (/^\/api\/v1\/[^/]+\/gifs\/(?:trending|search)$/.test(pathname)) {
      return sendJson(response, { result: true, data: { data: found.map(asKlipyItem) } });
    }
    if (/^\/api\/v1\/(?:trending|search)$/.test(pathname)) {
      return sendJson(response, { results: found.map(asGifverseItem) });
    }
    response.writeHead(404).end();
  }

  // Defined in here because it needs `url`, which is known only once the server runs.
  const asKlipyItem = ({ id, title, width, height }: ServedGif) => ({
    type: 'gif',
    id: 1,
    slug: id,
    title,
    file: { md: { gif: { url: `${url}/media/${id}/original.gif`, width, height } } },
  });
  // The two arrays are the ones that `answer` appends to, so a caller sees later requests without
  // asking again.
  return {
    url,
    requests,
    shared,
    close: async () => {
      // `close` calls back only after the last connection has ended, and a client may keep an idle
      // one open.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

/**
 * Unlike `asKlipyItem`, this gives no address of the image, just the id and the size.
 */
const asGifverseItem = ({ id, title, width, height }: ServedGif) => ({ i: id, ti: title, w: width, h: height, f: [] });

function sendJson(response: ServerResponse, value: unknown): void {
  response.setHeader('Content-Type', 'application/json').end(JSON.stringify(value));
}

/**
 * With a delay of 80 ms per frame, the 12 frames make one turn in 960 ms.
 */
const FRAMES = 12;
const SHADES = 16;

/** Draws a light that moves in a circle. */
function drawGif({ height, hue, width }: ServedGif): Uint8Array {
  const encoder = GIFEncoder();
  // The lightness rises from 0.2 for shade 0 to 0.7625 for shade 15, so a higher index in a frame
  // is a brighter pixel.
  const palette = Array.from({ length: SHADES }, (_, shade) => colorOf(hue, 0.2 + (0.6 * shade) / SHADES));
  for (let frame = 0; frame < FRAMES; frame++) {
    const turn = (2 * Math.PI * frame) / FRAMES;
    // The centre of the light. For 200 by 200 pixels it starts at (160, 100). If the sides differ,
    // the circle becomes an ellipse.
    const [x, y] = [width * (0.5 + 0.3 * Math.cos(turn)), height * (0.5 + 0.3 * Math.sin(turn))];
    const indexes = Uint8Array.from({ length: width * height }, (_, at) => {
      // `at` counts pixels row by row: with a width of 200, 201 is column 1 of row 1. The distance
      // is measured in lengths of the shorter side. A distance of 0 gives shade 15, 0.4 gives 6,
      // and from two thirds on it is 0. Without `Math.max`, a negative shade would wrap around in
      // the `Uint8Array` and point outside the palette.
      const distance = Math.hypot((at % width) - x, Math.floor(at / width) - y) / Math.min(width, height);
      return Math.max(0, Math.round((SHADES - 1) * (1 - distance * 1.5)));
    });
    // The first frame's palette serves the later frames too. `repeat: 0` makes the animation loop
    // without end.
    encoder.writeFrame(indexes, width, height, { delay: 80, repeat: 0, ...(frame === 0 && { palette }) });
  }
  encoder.finish();
  return encoder.bytes();
}

/** The colour for a hue in degrees and a lightness from 0 to 1. */
const colorOf = (hue: number, lightness: number): number[] =>
  [0, 8, 4].map((offset) => {
    // The usual conversion from HSL with a saturation of 0.6. For hue 0 and lightness 0.5,
    // `strength` is 0.3. Red has place 0, which is clamped to -1 and gives 0.8, or 204. Green has
    // place 8 and blue 4, which both give 0.2, or 51.
    const place = (offset + hue / 30) % 12;
    const strength = 0.6 * Math.min(lightness, 1 - lightness);
    return Math.round(255 * (lightness - strength * Math.max(-1, Math.min(place - 3, 9 - place, 1))));
  });
