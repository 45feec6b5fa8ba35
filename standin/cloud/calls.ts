// What the parts of the service pass on: a call that came in, and its answer.
import type { IncomingHttpHeaders } from 'node:http';

export interface ReceivedRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  /** The parsed JSON, or the text when it is none. */
  body: unknown;
}

export type Answer = [status: number, body: unknown];
