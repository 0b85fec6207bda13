/*
 * Turns the options of a request into its address and its body text. The anti-forgery token is
 * taken out of the address parameters but may be added to the body, depending on the method, the
 * content type and the URL's host. That is why the body needs the URL, too.
 */
import { logError } from '../logging/error-log';
import { getConfigValueOrUndefined } from '../page/config-registry';
import { addUrlParams, mergeQueryString, parseSearchString, type QueryValues } from './query-strings';
import type { RequestOptions } from './requests';
import { staysOnPageHost } from './safe-urls';
import { getPageUrlParts, splitUrl } from './url-parts';

export function buildRequestUrl(url: string, { absoluteUrl, queryParams }: RequestOptions): string {
  let requestUrl = url;
  if (absoluteUrl) {
    const { scheme, host, port } = getPageUrlParts();
    // The URL must be a path that starts with "/", because it directly follows the host or port:
    // with port 8080, "p" would give ":8080p".
    requestUrl = `${scheme}://${host}${port ? `:${port}` : ''}${url}`;
  }
  if (!queryParams) return requestUrl;
  // Removes the anti-forgery token, which is only sent in bodies: addresses end up in logs.
  const params = { ...queryParams };
  delete params[getConfigValueOrUndefined<string>('XSRF_FIELD_NAME') ?? ''];
  return addUrlParams(requestUrl, params);
}

let hasReportedMisuse = false;

export function buildRequestBody(url: string, options: RequestOptions): string {
  const formParams = addXsrfToken(url, options);
  let body = options.postBody ?? '';
  if (formParams) {
    // Form parameters win over equal keys of the body. Values from the body become texts: "a=1"
    // with `{ b: 2 }` gives `{"a":"1","b":2}`.
    if (options.formEncoding === 'JSON') body = JSON.stringify({ ...parseSearchString(body), ...formParams });
    else body = mergeQueryString(body.replace(/^\?/, ''), formParams, true);
  }
  if (body && options.method !== 'POST' && !hasReportedMisuse) {
    hasReportedMisuse = true;
    logError(new Error('AJAX request with postData should use POST'));
  }
  return body;
}

/** Returns the form parameters. For forms to the page's own service, they include the anti-forgery token. */
function addXsrfToken(url: string, options: RequestOptions): QueryValues | undefined {
  const { formParams } = options;
  const field = getConfigValueOrUndefined<string>('XSRF_FIELD_NAME');
  if (!field || options.skipXsrf || options.method !== 'POST') return formParams;
  const contentType = options.headers?.['Content-Type'];
  const isForm = !contentType || contentType === 'application/x-www-form-urlencoded';
  const { host } = splitUrl(url);
  const isOwnHost = options.withCredentials || (host ? host === location.hostname : staysOnPageHost(url));
  if (!isForm || !isOwnHost || (formParams && field in formParams)) return formParams;
  // The copy leaves the caller's object unchanged. If no token is configured, the value is
  // undefined, which both encodings leave out.
  return { ...formParams, [field]: getConfigValueOrUndefined('XSRF_TOKEN') };
}
