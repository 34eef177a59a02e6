/*
 * Leads from a clicked card to the page that does its work. A direct card navigates at once; the
 * others are remembered in `pending` while a composer, if the card has one, and then the picture
 * picker are open. The chosen paths then go to a tool page through the handoff store, to the
 * generation page as a loaded photo, or to the editor in the route's query.
 */
import { onScopeDispose, reactive, ref } from 'vue';
import { useRouter } from 'vue-router';
import { showToast } from '#shell/controls/overlays/toast';
import { loadAsDataUri } from '#shell/pictures/images';
import { useHandoffStore } from '#shell/stores/handoff';
import { tellFailure } from '#shell/tellFailure';
import type { GenerationAction, ToolAction, ToolkitCard } from './cards';
import { type Composition, generationHandoff } from './generation';

/**
 * With a minimum of 2 and a maximum of 30 the hint reads 请选择至少 2 张图片（最多 30 张）. A minimum of 1
 * needs no hint, and then a maximum is not mentioned either.
 */
function countHint({ minImages = 1, maxImages }: ToolAction) {
  if (minImages < 2) return '';
  return `请选择至少 ${minImages} 张图片${maxImages ? `（最多 ${maxImages} 张）` : ''}`;
}

/** The way from a click on a card, through its composer and the choice of pictures, to the page that does the work */
export function useCardPick() {
  const router = useRouter();
  const handoff = useHandoffStore();

  /** By the id of their cards: whether they are open */
  const composers = reactive({
    'id-photo': false,
    'ai-outfit-change': false,
    'ai-pose-change': false,
    'style-transfer': false,
  });
  // Checks own keys only, and narrows the id so that it can index `composers`.
  const hasComposer = (id: string): id is keyof typeof composers => Object.hasOwn(composers, id);
  const picker = reactive({ visible: false, title: '', hint: '', multiple: false });
  // A count and not a flag, because a second card's photo may start loading before the first has
  // finished.
  const photosLoading = ref(0);
  // Set by a click, completed by the composer, and taken by the selection or dropped on cancel.
  let pending: { card: ToolkitCard; composition?: Composition } | undefined;
  let hasLeft = false;
  onScopeDispose(() => {
    hasLeft = true;
  });

  // Writes every field, so no hint or multiple choice lingers from the card before.
  function openPicker(title: string, hint = '', multiple = false) {
    Object.assign(picker, { visible: true, title, hint, multiple });
  }

  function onCardClick(card: ToolkitCard) {
    const { id, action, label } = card;
    if (action.type === 'direct-route') return void router.push(action.path);
    pending = { card };
    const title = `选择图片 - ${label}`;
    // With a composer the picker waits: onComposed opens it once the choices are made.
    if (hasComposer(id)) composers[id] = true;
    else if (action.type === 'pick-then-tool') openPicker(title, countHint(action), action.multiple);
    else openPicker(title);
  }

  function onComposed(composition: Composition) {
    if (!pending) return;
    pending.composition = composition;
    openPicker(composition.pickerTitle, composition.pickerHint);
  }

  function onPickerCancel() {
    pending = undefined;
  }

  async function openTool({ toolRoute, minImages = 1, maxImages = Infinity }: ToolAction, paths: string[]) {
    // Too few pictures stop here, whereas too many are cut to the first `maxImages` and go on.
    if (paths.length < minImages) return showToast(`至少需要 ${minImages} 张图片`, { kind: 'warning' });
    if (paths.length > maxImages) showToast(`已截取前 ${maxImages} 张`, { kind: 'info' });
    // Must precede the navigation, since the tool's picture list consumes the handoff as it is
    // created.
    handoff.set('imageToolkit', { paths: paths.slice(0, maxImages) });
    await router.push(toolRoute);
  }

  async function openGeneration(action: GenerationAction, path: string, composition?: Composition) {
    photosLoading.value++;
    try {
      const [photo] = await loadAsDataUri([path]);
      // The user may have left while the photo loaded; handing over and navigating now would pull
      // them away from the page they went to.
      if (hasLeft) return;
      if (!photo) return showToast('图片加载失败', { kind: 'error' });
      handoff.set('imageGen', generationHandoff(action, photo, composition));
      await router.push('/image-gen');
    } catch (error) {
      tellFailure('图片加载失败')(error);
    } finally {
      photosLoading.value--;
    }
  }

  async function onImagesSelected(paths: string[]) {
    // An empty selection also ends the pick, so the card has to be clicked again.
    const pick = pending;
    pending = undefined; // the next card may be clicked while this one's photo loads
    const [path] = paths;
    if (!pick || !path) return;
    const { action } = pick.card;
    if (action.type === 'pick-then-tool') await openTool(action, paths);
    if (action.type === 'pick-then-gen') await openGeneration(action, path, pick.composition);
    if (action.type === 'pick-then-edit') {
      await router.push({ path: '/image-edit/_local', query: { path, tool: action.tool, template: action.template } });
    }
  }

  return { composers, picker, photosLoading, onCardClick, onComposed, onImagesSelected, onPickerCancel };
}
