import type { QueryValues } from '../../../base/net/query-strings';
import { sendAjaxRequest } from '../../../base/net/requests';
import { getPageUrlParts, splitUrl } from '../../../base/net/url-parts';
import { upgradeToHttps } from '../../../base/page/service-settings';
import { writeDebugLog } from '../client/debug-log';
import { isStagingServer } from '../client/stored-session';
import type { RemoteScreen, RemoteScreenRecord } from './remote-screen';

interface TokenReply {
  screens?: { screenId: string; divanixToken: string }[];
}

interface AvailabilityReply {
  screens?: { divanixToken: string; status: string }[];
}

export type FailureCallback = (error: Error) => void;

const TIMEOUT = 5000;

/** The server that knows all TVs and the remote controls that are paired with them. */
export class PairingServerApi {
  private readonly baseUrl: string;

  /** `address`: the server's address. By default, it is the page's own host. */
  constructor(address?: string) {
    const { host, port } = address ? splitUrl(address.includes('//') ? address : `//${address}`) : getPageUrlParts();
    const path = isStagingServer() ? '/api/divanixdev' : '/api/divanix';
    this.baseUrl = upgradeToHttps(`http://${host}${port ? `:${port}` : ''}${path}`);
  }

  getUrl(path: string): string {
    return this.baseUrl + path;
  }

  postToPairingServer<Reply>(
    path: string,
    formParams: QueryValues | undefined,
    onSuccess: (reply: Reply) => void,
    onFailure: FailureCallback,
  ): XMLHttpRequest | undefined {
    return sendAjaxRequest(this.getUrl(path), {
      method: 'POST',
      headers: formParams && { 'Content-Type': 'application/x-www-form-urlencoded' },
      formParams,
      timeout: TIMEOUT,
      onSuccess: (_, reply) => onSuccess(reply as Reply),
      onError: ({ status }) => onFailure(new Error(`Request error: ${status}`)),
      onTimedOut: () => onFailure(new Error('request timed out')),
    });
  }

  /** Finds the screen that shows the code, or was launched with it. `onError` gets the status of the answer. */
  getScreenByCode(
    code: string,
    onSuccess: (screen: RemoteScreenRecord) => void,
    onError: (status: number) => void,
    onTimedOut: () => void,
  ): XMLHttpRequest | undefined {
    return sendAjaxRequest(this.getUrl('/pairing/get_screen'), {
      method: 'POST',
      formParams: { pairing_code: code },
      timeout: TIMEOUT,
      onSuccess: (_, reply) => onSuccess((reply as { screen?: RemoteScreenRecord }).screen ?? {}),
      onError: ({ status }) => onError(status),
      onTimedOut,
    });
  }

  requestDivanixToken(screenId: string, onToken: (token: string) => void, onFailure: FailureCallback): void {
    writeDebugLog('ScreenService', `requestDivanixToken_ for ${screenId}`);
    sendAjaxRequest(this.getUrl('/pairing/get_divanix_token_batch'), {
      method: 'POST',
      formParams: { screen_ids: screenId },
      onSuccess: (_, reply) => {
        const screen = (reply as TokenReply).screens?.[0];
        if (screen?.screenId === screenId) onToken(screen.divanixToken);
        else onFailure(new Error('Missing divanix token in token response'));
      },
      onError: () => onFailure(new Error('Request screen divanix token failed')),
    });
  }

  /**
   * Requests new tokens for these screens. `onTokens` gets those of the screens that the server knows. Keys are the
   * screens' ids.
   */
  requestTokens(
    screens: readonly RemoteScreen[],
    onTokens: (tokens: Map<string, string>) => void,
    onFailure: FailureCallback,
  ): void {
    this.postToPairingServer<TokenReply>(
      '/pairing/get_divanix_token_batch',
      { screen_ids: screens.map(({ id }) => id).join(',') },
      (reply) => onTokens(new Map(reply.screens?.map(({ screenId, divanixToken }) => [screenId, divanixToken]))),
      onFailure,
    );
  }

  /** Asks which screens are online. `onStatus` gets the answer for each token that the server knows. */
  requestAvailability(
    tokens: readonly string[],
    onStatus: (status: Map<string, boolean>) => void,
    onFailure: FailureCallback,
  ): XMLHttpRequest | undefined {
    return this.postToPairingServer<AvailabilityReply>(
      '/pairing/get_screen_availability',
      { divanix_token: tokens.join(',') },
      (reply) =>
        onStatus(new Map(reply.screens?.map(({ divanixToken, status }) => [divanixToken, status === 'online']))),
      onFailure,
    );
  }
}
