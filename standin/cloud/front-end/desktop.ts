// The two sides that the page stands between: the desktop program, if there is one, and the cloud service.
import type { VqrDesktop } from '../../../app/bridge/desktop';

/** Missing in an ordinary browser, where the page only says so. */
export const { vqrDesktop: desktop } = window as unknown as { vqrDesktop: VqrDesktop };

/** The task of a floating window; the main window has none. */
const query = new URLSearchParams(location.search);
export const floatingTask = query.has('floating') ? (query.get('taskId') ?? '') : undefined;
export const floatingTaskName = query.get('taskName') || '任务';

/** Floating windows are told, since pages from files share no memory with the service's. */
export const savedWorkspace = query.get('workspace') ?? localStorage.getItem('workspace_dir') ?? '';

const ownStart = () => {
  sessionStorage['programStart'] ??= Date.now().toString(36);
  return sessionStorage['programStart'] as string;
};
/** The same in all windows, and until the program ends. */
export const programStart = query.get('programStart') ?? ownStart();

/** Local pages come from files, so the service is where this script came from. */
export let cloudUrl = new URL((document.currentScript as HTMLScriptElement).src).origin;

/** The program may send their requests on to another service, but requests with a login can't follow. */
async function followCloud(): Promise<void> {
  const { url } = await fetch(`${cloudUrl}/chat`, { method: 'HEAD' });
  cloudUrl = new URL(url).origin;
}

export interface User {
  name: string;
}

const accepted = async (token: string) => {
  const response = await fetch(`${cloudUrl}/api/auth/me`, { headers: { Authorization: `Bearer ${token}` } });
  return response.ok;
};

interface Login {
  token: string;
  user: User;
}

/** This service knows a single user. */
async function logIn(): Promise<Login> {
  await followCloud();
  const saved = localStorage.getItem('auth_token');
  if (saved && (await accepted(saved))) {
    return { token: saved, user: JSON.parse(localStorage.getItem('user') || '{}') as User };
  }
  const response = await fetch(`${cloudUrl}/api/auth/login`, { method: 'POST' });
  const login = (await response.json()) as Login;
  localStorage.setItem('auth_token', login.token);
  localStorage.setItem('user', JSON.stringify(login.user));
  return login;
}

let login: Promise<Login> | undefined;

/** Signs in by itself, once for a page. */
export function signIn(): Promise<Login> {
  login ??= logIn();
  return login;
}

/** Calls the service as the signed-in user. */
export async function callCloud(path: string, init: RequestInit = {}): Promise<unknown> {
  const { token } = await signIn();
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' };
  const response = await fetch(`${cloudUrl}/api${path}`, { ...init, headers });
  const answer = await response.json();
  if (!response.ok) throw new Error(answer.error);
  return answer;
}
