import type { SampleExtras } from './catalogue';

type Sample = { id: string; title: string } & SampleExtras;

const channel = {
  author: 'Zuvio samples',
  ucid: 'UClocalChannel',
  channel_path: '/channel/UClocalChannel',
  profile_picture: '/vi/zvMore00001/default.jpg',
};

/** Makes a video that belongs to a channel. The embed page and the answer about the video both describe the channel. */
function makeSample(id: string, title: string, layoutFlag: string, texts = {}): Sample {
  const info = { ...channel, ...texts };
  return {
    id,
    title,
    flags: `embed_new_info_bar=true&embed_info_bar_show_avatar=true&${layoutFlag}`,
    playerArgs: { ...info, authuser: '0' },
    info,
  };
}

const corner = 'embed_info_bar_top_right_subscribe=true';

/** A sample for each place of the subscribe button. */
export const channelSamples: Sample[] = [
  makeSample('zvSubInline', 'Subscribe behind the name of the channel', 'embed_info_bar_inline_subscribe=true', {
    subtitle: 'All about clocks',
  }),
  makeSample('zvSubCorner', 'Subscribe in the corner', corner),
  makeSample('zvSubPanel', 'Subscribe in a panel that opens at the picture of the channel', '', {
    expanded_title: 'Zuvio samples',
    expanded_subtitle: '12 subscribers',
  }),
  { ...makeSample('zvSubSignIn', 'Sign in before you subscribe', corner), playerArgs: channel },
];
