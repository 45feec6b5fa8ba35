// What the assistant ball remembers on this machine: its settings, and the pictures and films of its pet.
import { existsSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';
import { basename, extname, join, parse } from 'node:path';
import { pathToFileURL } from 'node:url';
import { app } from 'electron';
import type {
  BallConfig,
  PetCard,
  PetConfig,
  PetScheme,
  PetSchemeName,
  PetState,
} from '../../../channels/assistant';
import { attempt } from '../../../common/attempt';
import { isRecord } from '../../../common/is-record';
import { changeRecord, readRecord } from '../files/json-file';
import { makeFolder } from '../files/make-folder';

const inUserData = (name: string) => join(app.getPath('userData'), name);
const ballFile = () => inUserData('ball-config.json');
const petFile = () => inUserData('pet-config.json');
const cardFolder = () => inUserData('pet-cards');

const NEW_BALL: BallConfig = {
  modelId: '',
  systemPrompt: '',
  workDir: '',
  permissionLevel: 'full',
  moodDriven: true,
  humanizeMode: '',
  ttsVoice: '',
  anims: null,
};

type StoredBall = BallConfig & { toolsReadOnly?: boolean };

export const readBallConfig = () => completeBall(attempt(() => readRecord<StoredBall>(ballFile())));

function completeBall(stored: StoredBall | undefined): BallConfig {
  if (!stored) return { ...NEW_BALL };
  // Old files know only whether tools may write.
  const permissionLevel = stored.permissionLevel || (stored.toolsReadOnly === true ? 'partial' : 'full');
  return { ...stored, permissionLevel };
}

const isText = (value: unknown) => typeof value === 'string';
const isBoolean = (value: unknown) => typeof value === 'boolean';
const isOneOf =
  (...values: string[]) =>
  (value: unknown) =>
    values.includes(value as string);

interface Rule {
  /** What a page may set; anything else leaves what is stored. */
  accepts(value: unknown): boolean;
  /** What becomes of the stored value; without it, it stays as it is. */
  keep?(stored: unknown): unknown;
}

/** In the order of the file. Several pages share it, and each sends only its own members. */
const BALL_RULES: Record<keyof BallConfig, Rule> = {
  modelId: { accepts: isText },
  systemPrompt: { accepts: isText },
  workDir: { accepts: isText },
  permissionLevel: { accepts: isOneOf('full', 'partial', 'ask') },
  moodDriven: { accepts: isBoolean, keep: stored => (isBoolean(stored) ? stored : true) },
  humanizeMode: { accepts: isOneOf('typewriter', 'keypress'), keep: stored => stored || '' },
  ttsVoice: { accepts: isText, keep: stored => stored || '' },
  anims: { accepts: isRecord, keep: stored => stored || null },
  bubbleBg: { accepts: value => typeof value === 'number' },
  lastSessionId: { accepts: isText },
};

/** Answers what is stored now, also when the change couldn't be. */
export function saveBallConfig(change: unknown): BallConfig {
  if (isRecord(change)) {
    attempt(() => changeRecord<BallConfig>(ballFile(), stored => mergeBall(completeBall(stored), change)));
  }
  return readBallConfig();
}

function mergeBall(present: BallConfig, change: Record<string, unknown>): BallConfig {
  const entries = Object.entries(BALL_RULES).map(([key, { accepts, keep = (stored: unknown) => stored }]) => [
    key,
    accepts(change[key]) ? change[key] : keep(present[key as keyof BallConfig]),
  ]);
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined)) as BallConfig;
}

const STATES: readonly PetState[] = ['idle', 'hover', 'typing', 'working', 'done'];
const SCHEMES: readonly PetSchemeName[] = ['default', 'custom'];

const ownCard = (id: string, name: string): PetCard => ({
  id: `default_${id}`,
  type: 'video',
  name,
  path: '',
  // Beside the ball's page.
  url: `pet-default/${name}.mp4`,
});

const ownCards = (): PetScheme => ({
  idle: [ownCard('idle_1', '睡觉(2)'), ownCard('idle_2', '无聊')],
  hover: [ownCard('hover_1', '打招呼')],
  typing: [ownCard('typing_1', '说话(1)')],
  working: [ownCard('working_1', '走路左')],
  done: [ownCard('done_1', '走路右')],
});

const noCards = (): PetScheme => ({ idle: [], hover: [], typing: [], working: [], done: [] });

export const defaultPetConfig = (): PetConfig => ({
  mode: 'card',
  active: 'default',
  schemes: { default: ownCards(), custom: noCards() },
});

/** The default scheme never lacks a card: who empties a state gets the program's own back. */
function refill(scheme: PetScheme): void {
  const own = ownCards();
  for (const state of STATES) if (scheme[state].length === 0) scheme[state] = own[state];
}

/** The program's data may have moved since the card was made. */
function inPlace(card: PetCard): PetCard {
  if (!card?.path) return card;
  const path = join(cardFolder(), basename(String(card.path)));
  return path !== card.path && existsSync(path) ? { ...card, path, url: '' } : card;
}

/** Adds the address of a card that has only its file. */
function withUrl(card: PetCard): PetCard {
  if (!card?.path || card.url) return card;
  const url = attempt(() => pathToFileURL(card.path).href);
  return url ? { ...card, url } : card;
}

const listOf = (value: unknown) => (Array.isArray(value) ? (value as PetCard[]) : []);

/** What a page or the file holds, with a list for every state; `keep` makes each list from the one that is there. */
function readSchemes(schemes: unknown, keep: (cards: PetCard[]) => PetCard[]): PetConfig['schemes'] {
  const source = isRecord(schemes) ? schemes : {};
  const read = (name: PetSchemeName) => {
    const scheme = isRecord(source[name]) ? source[name] : {};
    const lists = STATES.map(state => [state, keep(listOf(scheme[state]))]);
    return { ...scheme, ...Object.fromEntries(lists) } as PetScheme;
  };
  const result = { ...source, default: read('default'), custom: read('custom') };
  refill(result.default);
  return result;
}

const activeOf = ({ active }: Partial<PetConfig>): PetSchemeName =>
  active === 'custom' ? 'custom' : 'default';

export function readPetConfig(): PetConfig {
  const stored = attempt(() => readRecord<PetConfig>(petFile()));
  if (!stored) return defaultPetConfig();
  const schemes = readSchemes(stored.schemes, cards => cards.map(inPlace).map(withUrl));
  return { ...stored, mode: 'card', active: activeOf(stored), schemes };
}

const isCard = (card: PetCard) =>
  Boolean(card?.id && ['image', 'video'].includes(card.type) && (card.url || card.path));

/** Fails when the pet can't be stored. */
export function savePetConfig(pet: Partial<PetConfig>): PetConfig {
  const schemes = readSchemes(pet.schemes, cards => cards.filter(isCard));
  const known = SCHEMES.map(name => [
    name,
    Object.fromEntries(STATES.map(state => [state, schemes[name][state]])),
  ]);
  const config = { mode: 'card', active: activeOf(pet), schemes: Object.fromEntries(known) } as PetConfig;
  changeRecord(petFile(), () => config);
  return config;
}

export const PICTURES = ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'gif'];
export const FILMS = ['mp4', 'webm', 'mov', 'avi', 'mkv'];

/** Copies a file of the user's for the pet. The card joins a state when the page saves the pet. */
export async function makePetCard(file: string): Promise<PetCard> {
  const extension = extname(file).toLowerCase();
  const id = `c_${Date.now()}_${Math.floor(Math.random() * 1000)}`;
  const path = join(cardFolder(), id + extension);
  makeFolder(cardFolder());
  try {
    await copyFile(file, path);
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
  return {
    id,
    type: FILMS.includes(extension.slice(1)) ? 'video' : 'image',
    name: parse(file).name || `卡片${id}`,
    path,
    url: pathToFileURL(path).href,
  };
}
