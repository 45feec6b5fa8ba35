// Has the Python bridge work on media for a tool.
import { abortable, heartbeat } from '../../../common/heartbeat';
import type { ToolContext } from '../../../common/tool-types';
import { send } from '../processes/py_bridge';

/** What the bridge answers, whatever the operation. */
export interface VideoOpReply {
  success?: boolean;
  error?: string;
  audio_path?: string;
  path?: string;
  voice?: string;
  [member: string]: unknown;
}

const HEARTBEAT_MS = 60_000;

/** A cancel ends this operation and no other. With a `tool` named, the step is kept alive while it works. */
export async function runVideoOp(
  args: Record<string, unknown>,
  timeoutMs: number,
  ctx?: Partial<ToolContext>,
  tool?: string,
): Promise<VideoOpReply | undefined> {
  const beat = setInterval(() => tool && ctx?.progress?.(heartbeat(tool, '媒体处理仍在进行')), HEARTBEAT_MS);
  try {
    const reply = await abortable(ctx, ({ signal }) => send('video_op', args, timeoutMs, signal));
    return reply as VideoOpReply | undefined;
  } finally {
    clearInterval(beat);
  }
}

/** The same for callers that go on only with a success. */
export async function needVideoOp(otherwise: string, ...call: Parameters<typeof runVideoOp>) {
  const reply = await runVideoOp(...call);
  if (!reply || reply.success === false) throw new Error(reply?.error || otherwise);
  return reply;
}

/** Speech has one file, under two names. */
export function soundIn({ audio_path, path }: VideoOpReply) {
  return { audio_path: audio_path || path || '', path: path || audio_path || '' };
}
