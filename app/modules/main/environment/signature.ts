// Tells who has made a downloaded program for which no checksum can be known.
import { psLiteral } from '../processes/pwsh-resolver';
import { runChild } from '../processes/run-child';

const CHECK_MS = 60_000;

/** Whether Windows trusts the program's signature, and the signer's name fits. */
export async function isSignedBy(signer: RegExp, file: string): Promise<boolean> {
  const script =
    `$signature = Get-AuthenticodeSignature -LiteralPath ${psLiteral(file)}; ` +
    "if ($signature.Status -ne 'Valid' -or " +
    `$signature.SignerCertificate.Subject -notmatch '${signer.source}') { exit 1 }`;
  const command = ['-NoProfile', '-Command', script];
  return (await runChild('powershell', command, { timeoutMs: CHECK_MS, maxBytes: 0 })).code === 0;
}
