import { getPageGlobal } from '../../../base/page/page-globals';

/*
 * The cast platform's sender library, as far as the second screen uses it. It isn't part of the page: the browser has
 * it, or it is loaded.
 */

/** Returns the functions of the cast platform, or undefined until its library has loaded. */
export function getCastPlatform(): CastPlatform | undefined {
  return getPageGlobal<CastPlatform>('brisa.cast');
}

type OnSuccess = () => void;
export type OnCastError = (error: CastError) => void;

export interface CastError {
  code: string;
  description?: string;
}

/** A device that the viewer can pick. */
export interface CastReceiver {
  /** Identifies the device. */
  label: string;
  friendlyName: string;
  /** One of `ReceiverType`. */
  receiverType: string;
  displayStatus?: ReceiverDisplayStatus | null;
  /** Volume of the running session. */
  volume?: { level: number | null; muted: boolean | null } | null;
}

/** What the list of devices shows beside a device. */
export interface ReceiverDisplayStatus {
  statusText: string;
  showStop: boolean | null;
}

/** The app that the platform runs on a device. */
export interface PlatformSession {
  readonly sessionId: string;
  readonly receiver: CastReceiver;
  readonly media: readonly PlatformMedia[];
  addUpdateListener(listener: (isAlive: boolean) => void): void;
  removeUpdateListener(listener: (isAlive: boolean) => void): void;
  addMessageListener(namespace: string, listener: MessageListener): void;
  removeMessageListener(namespace: string, listener: MessageListener): void;
  addMediaListener(listener: (media: PlatformMedia) => void): void;
  removeMediaListener(listener: (media: PlatformMedia) => void): void;
  sendMessage(namespace: string, message: unknown, onSuccess: OnSuccess, onError: OnCastError): void;
  /** `level`: from 0 to 1. */
  setReceiverVolumeLevel(level: number, onSuccess: OnSuccess, onError: OnCastError): void;
  setReceiverMuted(muted: boolean, onSuccess: OnSuccess, onError: OnCastError): void;
  stop(onSuccess: OnSuccess, onError: OnCastError): void;
}

export type MessageListener = (namespace: string, message: string) => void;

/** The media that a device plays. */
export interface PlatformMedia {
  readonly contentId?: string;
  readonly customData?: { playerState: number } | null;
  /** In seconds. */
  getEstimatedTime(): number;
  addUpdateListener(listener: (isAlive: boolean) => void): void;
  removeUpdateListener(listener: (isAlive: boolean) => void): void;
  play(onSuccess: OnSuccess, onError: OnCastError): void;
  pause(onSuccess: OnSuccess, onError: OnCastError): void;
  seek(seconds: number, resumesPlayback: boolean, onSuccess: OnSuccess, onError: OnCastError): void;
  stop(onSuccess: OnSuccess, onError: OnCastError): void;
}

/** The platform's question what to start on a device in the local network. */
export interface DialLaunchRequest {
  receiver: CastReceiver;
  appState: string;
  /** Data that the running app reports about itself. */
  extraData?: { screenId?: string } | null;
}

/**
 * Tells the platform whether to start the app on the device. Only the platform's own constructor can create this
 * object.
 */
export interface DialLaunchResponse {
  readonly doLaunch: boolean;
  readonly launchParameter?: string | null;
}

interface SessionRequest {
  dialRequest?: object;
}

interface ApiConfig {
  customDialLaunchCallback?: (request: DialLaunchRequest) => Promise<DialLaunchResponse>;
}

type OnSession = (session: PlatformSession) => void;
export type ReceiverActionListener = (receiver: CastReceiver | null, action: string) => void;

export interface CastPlatform {
  isAvailable: boolean;
  /** In milliseconds. */
  timeout: { requestSession: number };

  SessionRequest: new (appId: string) => SessionRequest;
  DialRequest: new (appName: string) => object;
  ApiConfig: new (
    request: SessionRequest,
    onSession: OnSession,
    onAvailability: (availability: string) => void,
    autoJoinPolicy: string,
    defaultAction: string,
  ) => ApiConfig;
  Receiver: new (label: string, friendlyName: string) => CastReceiver;
  ReceiverDisplayStatus: new (text: string, images: object[]) => ReceiverDisplayStatus;
  DialLaunchResponse: new (doLaunch: boolean, launchParameter?: string) => DialLaunchResponse;

  AutoJoinPolicy: { TAB_AND_ORIGIN_SCOPED: string };
  DefaultActionPolicy: { CAST_THIS_TAB: string; CREATE_SESSION: string };
  DialAppState: { RUNNING: string };
  ErrorCode: { CANCEL: string; TIMEOUT: string };
  ReceiverAction: { CAST: string; STOP: string };
  ReceiverAvailability: { AVAILABLE: string };
  /** `CUSTOM`: a screen that the page has added to the list of devices. */
  ReceiverType: { CAST: string; DIAL: string; CUSTOM: string };

  /** Sets the platform up, then calls one of the two callbacks. */
  initialize(config: ApiConfig, onSuccess: OnSuccess, onError: OnCastError): void;
  requestSession(onSuccess: OnSession, onError: OnCastError): void;
  addReceiverActionListener(listener: ReceiverActionListener): void;
  removeReceiverActionListener(listener: ReceiverActionListener): void;
  setCustomReceivers(receivers: CastReceiver[], onSuccess: OnSuccess, onError: OnCastError): void;
  setReceiverDisplayStatus(receiver: CastReceiver, onSuccess: OnSuccess, onError: OnCastError): void;
  /** Decodes the escaped name of a device. */
  unescape(text: string): string;
  logMessage(line: string): void;
}
