/**
 * Pairs a name with a system prompt; the input type carries only those two.
 */
export interface Persona {
  id: string;
  name: string;
  system_prompt: string;
  created_at: string;
  updated_at: string;
}

export type PersonaInput = Pick<Persona, 'name' | 'system_prompt'>;
