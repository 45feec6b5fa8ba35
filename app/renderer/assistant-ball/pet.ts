// The desktop pet: a picture or film for each state, another one every few seconds.
import type { PetCard, PetConfig, PetScheme, PetState } from '../../channels/assistant';

const ROTATE_MS = 4000;
const DONE_MS = 4000;
const PET_PRIORITY: Record<PetState, number> = { idle: 0, hover: 1, typing: 2, working: 3, done: 4 };

const image = document.querySelector<HTMLImageElement>('#abAvatarImg')!;
const video = document.querySelector<HTMLVideoElement>('#abAvatarVideo')!;
const lastPicture = document.querySelector<HTMLCanvasElement>('#abAvatarLast')!;

const noCards = (): PetScheme => ({ idle: [], hover: [], typing: [], working: [], done: [] });

let petCfg: PetConfig = {
  mode: 'card',
  active: 'default',
  schemes: { default: noCards(), custom: noCards() },
};
let petState: PetState = 'idle';
let petCardId: string | undefined;
let showsVideo = false;
let rotation: number | undefined;
let endOfDone: number | undefined;

/** Own cards where the user has some, the program's for the other states. */
function petList(state: PetState): PetCard[] {
  const cardsOf = (scheme: PetConfig['active']) => {
    const cards = petCfg.schemes[scheme]?.[state];
    return Array.isArray(cards) ? cards : [];
  };
  const own = cardsOf(petCfg.active || 'default');
  return own.length > 0 ? own : cardsOf('default');
}

const play = () => video.play().catch(() => {});

/** A film that is being opened shows nothing for a moment: the last picture stays under it. */
function keepPicture(): void {
  const { videoWidth, videoHeight } = video;
  if (!videoWidth) return;
  Object.assign(lastPicture, { width: videoWidth, height: videoHeight });
  lastPicture.getContext('2d')!.drawImage(video, 0, 0);
}

export function hidePet(): void {
  video.pause();
  image.hidden = video.hidden = lastPicture.hidden = true;
}

function showCard(card: PetCard): void {
  const source = card.url || card.path;
  showsVideo = card.type === 'video';
  image.hidden = showsVideo;
  video.hidden = lastPicture.hidden = !showsVideo;
  if (!showsVideo) {
    video.pause();
    image.src = source;
    return;
  }
  if (video.getAttribute('src') !== source) {
    keepPicture();
    video.src = source;
  }
  play();
}

function pickPetCard(state: PetState) {
  const cards = petList(state);
  if (cards.length === 0) return hidePet();
  const next = cards.length === 1 ? cards : cards.filter(({ id }) => id !== petCardId);
  const card = next[Math.floor(Math.random() * next.length)];
  // Cards that share one id can't be told apart: the one that shows stays.
  if (!card) return;
  petCardId = card.id;
  showCard(card);
}

function enter(state: PetState): void {
  clearInterval(rotation);
  clearTimeout(endOfDone);
  petState = state;
  pickPetCard(state);
  if (state === 'done') endOfDone = window.setTimeout(() => enter('idle'), DONE_MS);
  else if (petList(state).length > 0) rotation = window.setInterval(() => pickPetCard(state), ROTATE_MS);
}

/** Work and its end are seen through; what the pointer and the keyboard do gives way to them. */
export function setPetState(state: PetState): void {
  const isCalmer = PET_PRIORITY[state] <= PET_PRIORITY[petState];
  const mayRest = state === 'idle' && (petState === 'hover' || petState === 'typing');
  if (state === 'done' || !isCalmer || mayRest) enter(state);
}

export function applyPetConfig(config: PetConfig | null | undefined, isInitial = false): void {
  if (typeof config === 'object' && config) {
    const { default: own, custom } = config.schemes ?? {};
    petCfg = { ...config, schemes: { default: own ?? noCards(), custom: custom ?? noCards() } };
  }
  if (isInitial) petState = 'idle';
  pickPetCard(petState);
}

/** Decoding a film thins out the pointer's events, and a window that is dragged would lag behind. */
export const pausePet = () => video.pause();

export function resumePet(): void {
  if (showsVideo && video.paused && video.getAttribute('src')) play();
}
