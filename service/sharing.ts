import type { Answer } from './answers';
import type { ReceivedRequest } from './received-request';

/**
 * Lists services for sharing a video. One is unknown to the player, and one has an address that the player must not
 * open.
 */
export function answerShareInfo({ url: { origin, searchParams } }: ReceivedRequest): Answer {
  const link = (img: string, sname: string) => ({ img, sname, url: `${origin}/share/${img}?${searchParams}` });
  const links = [
    link('facebook', 'Facebook'),
    link('pigeon', 'Pigeon post'),
    { img: 'twitter', sname: 'Not a service', url: 'javascript:alert(document.domain)' },
    link('talvexa', 'Talvexa'),
    link('twitter', 'Twitter'),
  ];
  return {
    status: 200,
    type: 'application/json',
    body: JSON.stringify({ links, more: `${origin}/share/more?${searchParams}` }),
  };
}
