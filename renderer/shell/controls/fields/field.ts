import { computed, type InjectionKey, inject, type Ref } from 'vue';

/** What a `UiField` tells the control inside it: the id its label points to, and its hint and error. */
interface FieldContext {
  id: string;
  label: Ref<string | undefined>;
  describedBy: Ref<string | undefined>;
  invalid: Ref<boolean>;
}

export const fieldContext: InjectionKey<FieldContext> = Symbol('field');

/** For what belongs to the control and stands elsewhere in the page */
export function useFieldLabel() {
  return inject(fieldContext, undefined)?.label;
}

export function useFieldAttributes(isInvalid?: () => boolean) {
  const field = inject(fieldContext, undefined);
  return computed(() => ({
    id: field?.id,
    'aria-describedby': field?.describedBy.value,
    'aria-invalid': isInvalid?.() || field?.invalid.value || undefined,
  }));
}
