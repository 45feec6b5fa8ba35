// The conversation that is open, and the server's own names of those that this page has talked in.

let currentConversation: { type: string; targetId: string; name: string } | null = null;
let currentTeacher: unknown = null;
/** Goes along with the next message; without one the server begins anew. */
let _taskSessionId = '';
const _taskIdToSession: Record<string, string> = {};
