import { type Answer, notFound } from './answers';
import { answerBuiltFile } from './built-files';
import type { Fault } from './faults';
import { HttpServer, type ServerSettings } from './http-server';
import type { LocalService } from './local-service';
import type { ReceivedRequest } from './received-request';

/** The site that embeds the player. Its origin differs from the service's, as for real users. */
export class HostPageServer extends HttpServer {
  /** More pages by path, set by tests. */
  readonly pages = new Map<string, string>();

  constructor(
    private readonly buildDir: string,
    private readonly service: LocalService,
    settings: ServerSettings = {},
  ) {
    super(settings);
  }

  override answer(request: ReceivedRequest): { answer: Answer; fault?: Fault } {
    const { url } = request;
    if (url.pathname === '/videoplayback') return this.service.answer(request);
    const page = this.pages.get(url.pathname);
    // Browsers ask each time whether a page has changed.
    const headers = { 'Cache-Control': 'no-cache' };
    if (page !== undefined) return { answer: { status: 200, type: 'text/html; charset=utf-8', headers, body: page } };
    if (url.pathname === '/test') return { answer: { ...answerBuiltFile(this.buildDir, 'test.html'), headers } };
    const isSourceMap = /^\/test(-frame)?\.js\.map$/.test(url.pathname);
    return { answer: isSourceMap ? answerBuiltFile(this.buildDir, url.pathname) : notFound };
  }
}
