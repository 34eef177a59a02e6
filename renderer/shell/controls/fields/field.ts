import { computed, type InjectionKey, inject, type Ref } from 'vue';

/** What a `UiField` tells the control inside it: the id its label points to, and its hint and error. */
interface FieldContext {
  id: string;
  describedBy: Ref<string | undefined>;
  invalid: Ref<boolean>;
}

export const fieldContext: InjectionKey<FieldContext> = Symbol('field');

export function useFieldAttributes(isInvalid?: () => boolean) {
  const field = inject(fieldContext, undefined);
  return computed(() => ({
    id: field?.id,
    'aria-describedby': field?.describedBy.value,
    'aria-invalid': isInvalid?.() || field?.invalid.value || undefined,
  }));
}
