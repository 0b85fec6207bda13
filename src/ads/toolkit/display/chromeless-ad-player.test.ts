import { expect, test } from 'vitest';
import { ChromelessAdPlayer } from './chromeless-ad-player';

test('what the host is told of an ad is no news from its player', () => {
  let tell: (event: { data: number }) => void = () => {};
  let echo: number | undefined;
  const player = new ChromelessAdPlayer({
    addEventListener: (name: string, listener: typeof tell) => {
      if (name === 'onAdStateChange') tell = listener;
    },
    removeEventListener: () => {},
    cueVideoByPlayerVars: () => {},
    isAdStateEcho: (state: number) => state === echo,
  });
  const heard: string[] = [];
  for (const type of ['start', 'end', 'error']) player.listen(type, () => heard.push(type));
  player.startTracking();
  player.load('a.mp4', 'video/mp4');
  tell({ data: 1 });
  echo = 0;
  tell({ data: 0 });
  expect(heard).toEqual(['start']);
  echo = undefined;
  tell({ data: 0 });
  expect(heard).toEqual(['start', 'end']);
  player.dispose();
});
