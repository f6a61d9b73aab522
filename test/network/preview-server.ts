// Stands in for the service that returns link previews (oEmbed), and serves their pictures.
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { drawPortrait } from './portrait.ts';

export interface PreviewServer {
  readonly url: string;
  /** The URLs for which previews were requested. */
  readonly asked: readonly string[];
  close(): Promise<void>;
}

const PAGES: Readonly<Record<string, object>> = {
  'https://weather.example/roof': {
    type: 'link',
    provider_name: 'Weather from the roof',
    title: 'How a kettle became part of a weather station',
    author_name: 'Jules Fontaine',
    html: '<blockquote><p>It whistles when the pressure falls, and everybody looks up.</p></blockquote>',
    picture: [640, 360],
  },
  'https://weather.example/mast': { type: 'link', title: 'A mast for one afternoon', picture: [120, 120] },
};

/** Uses a free port if none is given. */
export async function startPreviewServer({ port = 0 }: { readonly port?: number } = {}): Promise<PreviewServer> {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    response.setHeader('Access-Control-Allow-Origin', '*');
    response.setHeader('Cross-Origin-Resource-Policy', 'cross-origin');
    const { pathname, searchParams } = new URL(request.url ?? '/', url);
    if (pathname === '/picture.png') {
      response.setHeader('Content-Type', 'image/png').end(drawPortrait('c0'.repeat(32)));
      return;
    }
    const page = searchParams.get('url') ?? '';
    asked.push(page);
    answer(response, PAGES[page]);
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  const url = `http://localhost:${(server.address() as AddressInfo).port}`;

  function answer(response: ServerResponse, page: (object & { picture?: readonly number[] }) | undefined): void {
    if (!page) return void response.writeHead(404).end();
    const { picture: [width, height] = [], ...known } = page;
    const image = { thumbnail_url: `${url}/picture.png`, thumbnail_width: width, thumbnail_height: height };
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify({ ...known, ...(width && image) }));
  }
  return {
    url,
    asked,
    close: async () => {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
