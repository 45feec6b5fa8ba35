// Calls the cloud service's desktop endpoints. The page owns the cloud address and the login and passes both each time.
import { messageOf } from '../common/error-text';
import { isRecord } from '../common/is-record';
import { sleep } from '../common/sleep';

/** What pages are told, whatever the program's own version is. */
export const BRIDGE_VERSION = '1.0.0';

type StepRecord = Record<string, unknown>;

interface ToolResultItem {
  tool_call_id: string;
  tool_name: string;
  /** The step's entry in the reply of `execute-tool`. */
  raw?: StepRecord | null;
}

export interface RunReport {
  execute_id: string;
  session_id?: string;
  tool_results?: ToolResultItem[];
  success?: boolean;
  output?: string;
  error?: string;
}

function call(serverUrl: string, token: string, path: string, init: RequestInit, client = BRIDGE_VERSION) {
  return fetch(serverUrl + path, {
    ...init,
    headers: {
      ...init.headers,
      Authorization: `Bearer ${token}`,
      'X-Desktop-Client': `vqr-desktop/${client}`,
    },
  });
}

function post(serverUrl: string, token: string, path: string, body?: unknown, client?: string) {
  const headers = { 'Content-Type': 'application/json' };
  return call(serverUrl, token, path, { method: 'POST', headers, body: JSON.stringify(body) }, client);
}

/** A response can't cross into the page's context: what a page reads of it crosses as functions. */
function forPage(response: Response) {
  const { body } = response;
  return {
    ok: response.ok,
    status: response.status,
    headers: { get: (name: string) => response.headers.get(name) },
    text: () => response.text(),
    json: () => response.json(),
    body: body && {
      getReader() {
        const reader = body.getReader();
        return { read: () => reader.read(), cancel: () => reader.cancel() };
      },
    },
  };
}

function normalise({ tool_call_id, tool_name, raw }: ToolResultItem) {
  const step = raw || {};
  return {
    tool_call_id,
    tool_name,
    success: step['success'] !== false,
    output: JSON.stringify(step),
    error: step['error'] || '',
    raw: step,
  };
}

const itemsOf = (report: RunReport) => (Array.isArray(report.tool_results) ? report.tool_results : []);

/** With results their success counts; a run without any tells its own outcome. */
function runBody(report: RunReport, tool_results: unknown[], success: boolean) {
  const { execute_id, session_id, output, error } = report;
  return {
    execute_id,
    ...(session_id && { session_id }),
    ...(tool_results.length
      ? { tool_results, success }
      : { success: Boolean(report.success), output: output || '', error: error || '' }),
  };
}

async function postRun(serverUrl: string, token: string, body: () => unknown, client?: string) {
  try {
    const response = await post(serverUrl, token, '/api/desktop/execute-result', body(), client);
    return await response.json();
  } catch (error) {
    return { error: messageOf(error) };
  }
}

function normalisedBody(report: RunReport) {
  const results = itemsOf(report).map(normalise);
  return runBody(
    report,
    results,
    results.every(result => result.success),
  );
}

/** The main page's form: a record, whose texts don't count, or the older row of separate arguments. */
export function reportResult(
  serverUrl: string,
  token: string,
  report: RunReport | string,
  success?: boolean,
  output?: string,
  error?: string,
) {
  const run = isRecord(report)
    ? { ...(report as RunReport), output: '', error: '' }
    : { execute_id: report, success, output, error };
  return postRun(serverUrl, token, () => normalisedBody(run as RunReport));
}

export const reportBallResult = (serverUrl: string, token: string, report: RunReport) =>
  postRun(serverUrl, token, () => normalisedBody(report), 'ball');

/** For the chat scripts in the ball's page: results go out as the scripts made them. */
export const passResultOn = (serverUrl: string, token: string, report: RunReport) =>
  postRun(
    serverUrl,
    token,
    () => {
      const items = itemsOf(report);
      const succeeded = (item: ToolResultItem) => Boolean(item?.raw) && item.raw?.['success'] !== false;
      return runBody(report, items, items.every(succeeded));
    },
    'ball',
  );

/** Reports nobody waits for: what goes wrong with them must not disturb the run. */
async function postQuietly(serverUrl: string, token: string, path: string, body: unknown) {
  try {
    return forPage(await post(serverUrl, token, path, body));
  } catch {
    return undefined;
  }
}

export const heartbeatWithResponse = async (serverUrl: string, token: string, execute_id: string) =>
  execute_id ? postQuietly(serverUrl, token, '/api/desktop/execute-heartbeat', { execute_id }) : undefined;

export async function heartbeat(serverUrl: string, token: string, execute_id: string): Promise<void> {
  await heartbeatWithResponse(serverUrl, token, execute_id);
}

const RETRY_MS = 5000;
const RETRIES = 60;

/** The agent waits for a job's end, which is told once: a network that is away for a while must not take it. */
export async function jobReport(serverUrl: string, token: string, job?: { job_id?: string; event?: string }) {
  if (!job?.job_id) return undefined;
  const send = () => postQuietly(serverUrl, token, '/api/desktop/job-report', job);
  let response = await send();
  for (let tries = 0; !response && job.event === 'end' && tries < RETRIES; tries++) {
    await sleep(RETRY_MS);
    response = await send();
  }
  return response;
}

export async function fetchTools(serverUrl: string, token: string) {
  try {
    const response = await call(serverUrl, token, '/api/desktop/tools', {});
    return await response.json();
  } catch {
    return { tools: [] };
  }
}

export async function toolChat(
  serverUrl: string,
  token: string,
  tool: string,
  message: string,
  model?: string,
) {
  const body = { tool, message, model: model || 'deepseek-v4-pro' };
  return (await postQuietly(serverUrl, token, '/api/desktop/tool-run', body)) ?? null;
}

async function announce(serverUrl: string, token: string, path: string, body?: unknown) {
  try {
    const response = await post(serverUrl, token, path, body);
    return await response.json();
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

export const sendHeartbeat = (serverUrl: string, token: string, deviceName?: string) =>
  announce(serverUrl, token, '/api/desktop/heartbeat', {
    device_id: 'desktop',
    device_name: deviceName || '',
  });

export const sendOffline = (serverUrl: string, token: string) =>
  announce(serverUrl, token, '/api/desktop/offline');
