/*
 * Draws a poll card and takes the viewer's votes. The vote and the counts are held by the
 * PollCard, not by the elements. A change in a row reaches votePoll, which updates the card,
 * redraws the rows from it, then sends and logs the vote. If the card needs a sign-in, its vote
 * stays as it is and the sign-in button is clicked instead.
 */
import { setElementClass } from '../../../base/dom/element-classes';
import { translateMessage } from '../../../base/page/message-table';
import { UiElement } from '../../../ui/ui-component';
import { sendPollVote } from '../annotation-requests';
import type { CustomOverlay } from '../custom-overlay';
import { reportClicked } from '../element-reports';
import { makeTextElement } from '../outside-text';
import type { OverlayContext } from '../overlay-context';
import { describeSignIn, UNAVAILABLE } from './card-pieces';
import type { PollCard, PollChoice } from './info-card';

/** A card with a question and possible answers. The results show after the viewer has voted. */
export class PollElement extends UiElement {
  private readonly rows: readonly PollRow[];

  constructor(
    private readonly context: OverlayContext,
    drawer: CustomOverlay,
    private readonly card: PollCard,
  ) {
    // The rows are children of the template, so they must exist before super runs. The field can't
    // be set until then, hence the local variable.
    const rows = card.choices.map((choice) => new PollRow(choice));
    super({
      tag: 'div',
      classes: ['iv-card', 'iv-card-poll', ...(card.signInAction.link ? [UNAVAILABLE] : [])],
      children: [
        {
          tag: 'div',
          class: 'iv-card-content',
          children: [
            makeTextElement('h2', '', card.title),
            { tag: 'ul', attributes: { role: 'radiogroup', 'aria-label': '{{question}}' }, children: rows },
          ],
        },
        describeSignIn(card, translateMessage('Want to vote?')),
      ],
    });
    this.rows = rows;
    const { link } = card.signInAction;
    const question = link ? translateMessage('$POLL_TITLE - Sign in to vote.', { POLL_TITLE: card.title }) : card.title;
    this.updateValue('question', question);
    rows.forEach((row, position) => {
      // The rows are disposed of with the card. A row's index is also its choice's index in
      // card.choices, which is what card.vote holds.
      this.registerDisposable(row);
      row.listen('change', () => this.votePoll(position));
    });
    const signInButton = this.namedElements['iv-card-sign-in-button'];
    if (signInButton) drawer.bindLinkClick(signInButton, card.signInAction, this);
    this.updatePollDisplay();
  }

  private votePoll(position: number): void {
    const { card, context } = this;
    if (card.signInAction.link) {
      // The browser has already toggled the checkbox. As card.vote hasn't changed, redrawing
      // restores the former state.
      this.updatePollDisplay();
      this.namedElements['iv-card-sign-in-button'].click();
      return;
    }
    // Must precede the redraw, which reads the vote and the counts from the card. Clicking choice
    // 1 twice sets the vote to 1 and then to null; position 1 is sent both times.
    card.toggleVote(position);
    this.updatePollDisplay();
    sendPollVote(context.videoData, card.id, position, card.voteToken);
    const { logData, trackingUrls, engageType } = card.action;
    context.logger.logAnnotationClicked(logData, undefined, { 'link-id': String(position) }, trackingUrls, engageType);
    reportClicked(card.visualElements.card);
  }

  private updatePollDisplay(): void {
    const { card, element, rows } = this;
    const hasVoted = card.vote !== null;
    // One vote changes the total, so the other rows need new shares too. With counts 3 and 1, a
    // first vote for the second choice gives 3 and 2, so the shares are 0.6 and 0.4.
    rows.forEach((row, position) => {
      row.showResult(position === card.vote, card.getShare(row.choice));
    });
    setElementClass(element, 'iv-card-poll-voted', hasVoted);
  }
}

class PollRow extends UiElement {
  constructor(readonly choice: PollChoice) {
    super({
      tag: 'li',
      children: [
        {
          tag: 'label',
          class: 'iv-card-poll-choice',
          children: [
            // This is a checkbox instead of a radio button, so that a second click can take the vote back.
            { tag: 'input', class: 'iv-card-poll-choice-input', attributes: { type: 'checkbox', role: 'radio' } },
            {
              tag: 'span',
              class: 'iv-card-poll-choice-text',
              children: [
                { tag: 'span', class: 'iv-card-poll-choice-percent', text: '{{percent}}' },
                makeTextElement('span', '', choice.text),
              ],
            },
          ],
        },
        {
          tag: 'div',
          class: 'iv-card-poll-result',
          children: [{ tag: 'div', class: 'iv-card-poll-result-bar', attributes: { style: '{{bar}}' } }],
        },
      ],
    });
  }

  showResult(isChosen: boolean, share: number): void {
    const { 'iv-card-poll-choice': label, 'iv-card-poll-choice-input': input } = this.namedElements;
    setElementClass(label, 'iv-card-poll-choice-checked', isChosen);
    // A click toggles only its own checkbox, so the box of the former choice has to be cleared
    // here.
    (input as HTMLInputElement).checked = isChosen;
    // The percentage is rounded down, the bar to two decimals: a share of 2/3 gives 66 and
    // scaleX(0.67). The percentages can thus add up to less than 100.
    this.update({
      percent: translateMessage('$PERCENT%', { PERCENT: Math.floor(share * 100) }),
      bar: `transform: scaleX(${share.toFixed(2)})`,
    });
  }
}
