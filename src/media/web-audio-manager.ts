import { Disposable } from '../base/events/disposable';
import { getPageGlobal } from '../base/page/page-globals';
import type { MediaElement } from './element/media-element';

/** Reports a playback error that doesn't stop the player. */
export type AudioErrorReporter = (code: string, details: { name: string }) => void;

/** Calls `listener` at every change of the player's state. Returns a function that stops this. */
export type PlayingStateSource = (listener: (isEffectivelyPlaying: boolean) => void) => () => void;

let sharedContext: AudioContext | string | undefined;
/** The source node of each element. Nodes are kept for later managers, because browsers allow only one per element. */
const sourceNodes = new WeakMap<HTMLMediaElement, MediaElementAudioSourceNode>();

/** Returns the page's only audio context. If it can't be created, returns the name of the error. */
export function getAudioContext(): AudioContext | string {
  if (sharedContext === undefined) {
    try {
      const AudioContextClass = getPageGlobal<typeof AudioContext>('AudioContext');
      sharedContext = new (AudioContextClass ?? getPageGlobal<typeof AudioContext>('webkitAudioContext')!)();
    } catch (error) {
      sharedContext = (error as Error).name;
    }
  }
  return sharedContext;
}

/**
 * Lets optional modules process the sound of the main media element. No module in this repository uses this class.
 * Check `isWebAudioAvailable` before you call a method that returns a node.
 */
export class WebAudioManager extends Disposable {
  private mediaElement: MediaElement | null = null;
  private sourceNode: MediaElementAudioSourceNode | null = null;
  private readonly nodes: AudioNode[] = [];
  private stopWaiting: (() => void) | null = null;

  constructor(
    private readonly reportError: AudioErrorReporter,
    private readonly listenToState: PlayingStateSource,
  ) {
    super();
  }

  initialize(): void {
    const context = getAudioContext();
    if (typeof context === 'string') this.reportError('html5.webaudio', { name: context });
    else if (context.state === 'suspended') this.resumeWhenPlaying(context);
  }

  /** Resumes the audio context when playback starts: browsers suspend it until the viewer has started something. */
  private resumeWhenPlaying(context: AudioContext): void {
    this.stopWaiting = this.listenToState((isEffectivelyPlaying) => {
      if (context.state !== 'suspended' || !isEffectivelyPlaying) return;
      context.resume().then(
        () => this.stopWaitingForPlayback(),
        () => {}, // Tried again at the next state change during playback.
      );
    });
  }

  private stopWaitingForPlayback(): void {
    this.stopWaiting?.();
    this.stopWaiting = null;
  }

  createGain(): GainNode {
    return this.keepNode(this.context.createGain());
  }

  createChannelSplitter(channels?: number): ChannelSplitterNode {
    return this.keepNode(this.context.createChannelSplitter(channels));
  }

  createChannelMerger(channels?: number): ChannelMergerNode {
    return this.keepNode(this.context.createChannelMerger(channels));
  }

  private get context(): AudioContext {
    return getAudioContext() as AudioContext;
  }

  private keepNode<T extends AudioNode>(node: T): T {
    this.nodes.push(node);
    return node;
  }

  isWebAudioAvailable(): boolean {
    const context = getAudioContext();
    return typeof context !== 'string' && 'createMediaElementSource' in context && this.mediaElement !== null;
  }

  setManagerMediaElement(element: MediaElement): void {
    if (!element.isHtml5() || element === this.mediaElement) return;
    if (this.mediaElement) {
      this.disconnectAudioNodes();
      this.sourceNode = null;
    }
    this.mediaElement = element;
  }

  getAudioDestination(): AudioDestinationNode {
    return this.context.destination;
  }

  getMediaElementSourceNode(): MediaElementAudioSourceNode {
    this.sourceNode ??= this.makeSourceNode(this.mediaElement!.getElement());
    return this.sourceNode;
  }

  private makeSourceNode(element: HTMLMediaElement): MediaElementAudioSourceNode {
    const node = sourceNodes.get(element) ?? this.context.createMediaElementSource(element);
    sourceNodes.set(element, node);
    return node;
  }

  disconnectAudioNodes(): void {
    for (let node = this.nodes.pop(); node; node = this.nodes.pop()) node.disconnect();
    this.sourceNode?.disconnect();
  }

  protected override releaseResources(): void {
    this.disconnectAudioNodes();
    this.mediaElement = null;
    this.sourceNode = null;
    this.stopWaitingForPlayback();
    super.releaseResources();
  }
}
