import { translateMessage } from '../../../../base/page/message-table';
import { OneShotTimer } from '../../../../base/timing/timers';
import { UiElement } from '../../../../ui/ui-component';

const NOTICE_MS = 2000;

/** Tells viewers for a moment that an ad follows, then calls `onRead`. Disposing the notice prevents this call. */
export class InterstitialNotice extends UiElement {
  constructor(onRead: () => void) {
    super({
      tag: 'div',
      class: 'videoAdInterstitial',
      children: [{ tag: 'p', text: translateMessage('Your video will play after this ad.') }],
    });
    const timer = new OneShotTimer(() => {
      this.dispose();
      onRead();
    }, NOTICE_MS);
    this.registerDisposable(timer).start();
  }
}
