/*
 * Answers changes to the list "Watch later" without storing anything: one sample video is refused,
 * and other requests get an empty object.
 */
import type { Answer } from './answers';
import type { SampleExtras } from './catalogue';
import type { ReceivedRequest } from './received-request';

const refusedVideo = {
  id: 'zvListFull',
  title: 'Clock for which the viewer has no room to watch it later',
  playerArgs: { authuser: '0' },
};

export const watchLaterSamples: ({ id: string; title: string } & SampleExtras)[] = [refusedVideo];

/** Adds a video to the viewer's list "Watch later", or removes it. */
export function answerWatchLater({ body }: ReceivedRequest): Answer {
  // Compares the whole first value, so several ids in one value aren't refused.
  const isRefused = new URLSearchParams(body).get('video_ids') === refusedVideo.id;
  const reply = isRefused ? { errors: ['Your list is full.'] } : {};
  return { status: 200, type: 'application/json', body: JSON.stringify(reply) };
}
