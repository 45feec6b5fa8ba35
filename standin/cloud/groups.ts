// A few group chats in memory, with members that answer when they are mentioned.
import type { Answer, ReceivedRequest } from './calls';

interface Message {
  id: number;
  author: string;
  text: string;
}

interface Group {
  id: string;
  name: string;
  about: string;
  teacherMembers: { name: string; subject: string }[];
  messages: Message[];
}

const groups = new Map<string, Group>([
  [
    'desktop',
    {
      id: 'desktop',
      name: '桌面研究小组',
      about: '聊聊怎么让桌面替你干活',
      teacherMembers: [
        { name: '林老师', subject: '文件整理' },
        { name: '小程', subject: '编程' },
        { name: '阿影', subject: '视频剪辑' },
        { name: '总经办助理', subject: '管理' },
      ],
      messages: [{ id: 1, author: '林老师', text: '大家好！在输入框里打一个 @，就能点名提问。' }],
    },
  ],
]);

function post(group: Group, author: string, text: string): void {
  group.messages.push({ id: group.messages.length + 1, author, text });
}

function send(group: Group, text: string): void {
  post(group, '我', text);
  for (const { name, subject } of group.teacherMembers) {
    if (text.includes(`@${name}`)) post(group, name, `收到。关于${subject}，你想先做哪一步？`);
  }
}

/** `/api/groups`, `/api/groups/<id>` and `/api/groups/<id>/messages`; undefined for every other call. */
export function answerGroupCall({ method, path, body }: ReceivedRequest): Answer | undefined {
  if (path === '/api/groups') return [200, [...groups.values()]];
  const id = /^\/api\/groups\/([^/]+)/.exec(path)?.[1];
  if (!id) return undefined;
  const group = groups.get(id);
  if (!group) return [404, { error: '群聊不存在或已解散' }];
  if (method === 'DELETE') groups.delete(id);
  if (method === 'POST') send(group, (body as { text: string }).text);
  return [200, path.endsWith('/messages') ? group.messages : group];
}
