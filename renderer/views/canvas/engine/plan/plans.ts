// A plan has exactly the groups and pictures that the node asks for, whether a model wrote it or not.
import { listOf, membersOf, textOf } from '#common/loose';
import { BATCH, DETAIL, type GroupKind, type GroupType, MAIN, STORY } from './groupKinds';
import type { QuickSettings } from './settings';
import { cleanFinalQuickPrompt } from './textRules';

interface QuickItem {
  title: string;
  prompt: string;
  groupType: GroupType;
  useReferenceImages: boolean;
}

export interface QuickGroup {
  name: string;
  type: GroupType;
  /** What all pictures of the group have in common */
  styleAnchor: string;
  items: QuickItem[];
}

export interface QuickPlan {
  groups: QuickGroup[];
}

interface GroupWords {
  styleAnchor: string;
  item(index: number): Pick<QuickItem, 'title' | 'prompt'>;
}

/**
 * Fixes the order of the groups as well as their sizes. Product mode with 4 main and 0 detail
 * pictures gives one main group of 4, because an empty detail group is left out.
 */
function wantedGroups({ mode, count, mainCount, detailCount }: QuickSettings): { kind: GroupKind; length: number }[] {
  if (mode !== 'product_workflow') return [{ kind: mode === 'storyboard' ? STORY : BATCH, length: count }];
  const details = detailCount ? [{ kind: DETAIL, length: detailCount }] : [];
  return [{ kind: MAIN, length: mainCount }, ...details];
}

/**
 * Both the local and the model's plan are built here, so the settings alone decide groups and
 * lengths, and wordsFor supplies nothing but text. It is called once per group, then its item once
 * per picture, counted from 0.
 */
function buildPlan(settings: QuickSettings, wordsFor: (kind: GroupKind) => GroupWords): QuickPlan {
  const groups = wantedGroups(settings).map(({ kind, length }) => {
    const { styleAnchor, item } = wordsFor(kind);
    const shared = { groupType: kind.type, useReferenceImages: settings.usesReferences };
    // The shared fields are spread last, so no wording can override the group type or the use of
    // references.
    const items = Array.from({ length }, (_, index) => ({ ...item(index), ...shared }));
    return { name: kind.name, type: kind.type, styleAnchor, items };
  });
  return { groups };
}

function createQuickPrompt({ usesReferences }: QuickSettings, { subject }: GroupKind, style: string, focus = '') {
  const rule = usesReferences
    ? `保持参考图中的${subject}外观、结构、颜色、材质、比例和关键细节一致`
    : '围绕用户需求中的主体进行创作';
  // An empty focus is dropped before joining, so the prompt does not end in a stray "。".
  return [rule, style, focus].filter(Boolean).join('。');
}

export function buildQuickFallbackPlan(settings: QuickSettings): QuickPlan {
  return buildPlan(settings, (kind) => {
    const { title, styleAnchor, focuses } = kind.local;
    // The focuses repeat when there are more pictures than focuses: with three of them, picture 4
    // (index 3) gets the first again.
    const item = (index: number) => ({
      title: `${title} ${index + 1}`,
      prompt: createQuickPrompt(settings, kind, styleAnchor, focuses[index % focuses.length]),
    });
    return { styleAnchor, item };
  });
}

/** What the model wrote too much is dropped, and what it left out is filled in. */
export function normalizeQuickPlan(answer: unknown, settings: QuickSettings): QuickPlan {
  const written = listOf(membersOf(answer).groups).map(membersOf);
  return buildPlan(settings, (kind) => {
    const { filler } = kind;
    // The first group of the wanted type counts. Only a general group may fall back to whatever
    // group was written first; a missing detail group must not repeat the pictures of the main
    // one, so it is filled from the filler.
    const source = written.find(({ type }) => type === kind.type) ?? (kind.type === 'general' ? written[0] : undefined);
    const styleAnchor = textOf(source?.styleAnchor).trim() || filler.styleAnchor;
    function item(index: number) {
      const { title, prompt } = membersOf(listOf(source?.items)[index]);
      // Serves twice: in place of a blank prompt, and when cleaning leaves nothing of a written
      // one. It opens with the anchor in use, so a filled-in picture still matches its written
      // neighbours.
      const fallback = `${styleAnchor}。${createQuickPrompt(settings, kind, filler.style, filler.focus(index + 1))}`;
      return {
        title: textOf(title).trim() || `${filler.title} ${index + 1}`,
        prompt: cleanFinalQuickPrompt(textOf(prompt).trim() || fallback, fallback),
      };
    }
    return { styleAnchor, item };
  });
}

/** The outline that the card shows and passes on */
export function formatQuickPlan({ groups }: QuickPlan): string {
  const blockOf = ({ name, items }: QuickGroup) => [
    `${name}（${items.length} 张）`,
    ...items.map(({ title, prompt }, index) => `${index + 1}. ${title}\n${prompt}`),
  ];
  return groups.map((group) => blockOf(group).join('\n')).join('\n\n');
}
