// What the splash window is told while the program starts.

export type StatusType = 'info' | 'ok' | 'err' | 'skip';

export interface SplashStatus {
  text?: string;
  type?: StatusType;
  /** Percent; the bar only grows. */
  progress?: number;
  /** The checklist item whose state this message sets. */
  step?: string;
}

export type SplashSend = (text: string, type?: StatusType, progress?: number, step?: string) => void;

export interface PushChannels {
  // Splash
  'splash-status': (status: SplashStatus) => void;
}
