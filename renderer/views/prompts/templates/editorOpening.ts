import { shallowRef } from 'vue';
import type { CreativeTemplate } from '#common/records/creativeTemplate';
import type { TemplateDraft } from './wizard/draft';

interface Opening {
  /** Each has a form of its own. */
  key: number;
  template?: CreativeTemplate;
  draft?: TemplateDraft;
}

/** What the page's one editor is open for. A model's draft may arrive at any time, and never replaces what is typed. */
export function useEditorOpening() {
  const opening = shallowRef<Opening>();
  let lastKey = 0;
  let waitingDraft: TemplateDraft | undefined;
  /** The user left the wizard for an empty form, perhaps while a model was still at work. */
  let wentOnByHand = false;

  function open(start: Omit<Opening, 'key'>) {
    opening.value = { key: ++lastKey, ...start };
  }

  const isOpenForNew = () => opening.value && !opening.value.template;

  return {
    opening,
    edit(template: CreativeTemplate) {
      if (opening.value?.template?.id !== template.id) open({ template });
    },
    expectDraft() {
      wentOnByHand = false;
    },
    startByHand() {
      wentOnByHand = true;
      if (!isOpenForNew()) open({});
    },
    takeDraft(draft: TemplateDraft) {
      if (!opening.value) open({ draft });
      else if (!(wentOnByHand && isOpenForNew())) waitingDraft = draft;
    },
    close() {
      opening.value = undefined;
      if (waitingDraft) open({ draft: waitingDraft });
      waitingDraft = undefined;
    },
  };
}
