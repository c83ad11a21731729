/** The member alone in a record, or an empty record when there is no value: for records without empty members. */
export const optionalMember = <Name extends string, Value>(name: Name, value: Value | null | undefined) =>
  (value ? { [name]: value } : {}) as { [Key in Name]?: Value }
