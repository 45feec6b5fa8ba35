// Behind a proxy that wants a name and a password no page loads before somebody has answered it.
import { app } from 'electron';
import { loginFor } from '../modules/main/environment/system-proxy';

export function answerProxies(): void {
  app.on('login', (event, _contents, { firstAuthAttempt }, { isProxy, host, port }, answer) => {
    // Asked again, the proxy has refused them.
    const login = isProxy && firstAuthAttempt ? loginFor(host, port) : undefined;
    if (!login) return;
    event.preventDefault();
    answer(login.name, login.password);
  });
}
