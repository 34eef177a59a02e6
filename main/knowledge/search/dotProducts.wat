;; Multiplies a query of 16-bit integers, which lies at address 0, with rows of signed bytes.
(module
  (import "vectors" "memory" (memory 0))

  ;; Replaces each row address in the list from $entry to $end by the product of that row.
  ;; The list is not empty, and $width is a multiple of 16.
  (func (export "dotProducts") (param $entry i32) (param $end i32) (param $width i32)
    (local $row i32) (local $query i32) (local $sums v128)
    (loop $rows
      (local.set $row (i32.load (local.get $entry)))
      (local.set $query (i32.const 0))
      (local.set $sums (v128.const i32x4 0 0 0 0))
      (loop $sixteens
        (local.set $sums (i32x4.add (local.get $sums) (i32x4.add
          (i32x4.dot_i16x8_s (v128.load8x8_s (local.get $row)) (v128.load (local.get $query)))
          (i32x4.dot_i16x8_s (v128.load8x8_s offset=8 (local.get $row)) (v128.load offset=16 (local.get $query))))))
        (local.set $row (i32.add (local.get $row) (i32.const 16)))
        (local.set $query (i32.add (local.get $query) (i32.const 32)))
        (br_if $sixteens (i32.lt_u (local.get $query) (i32.shl (local.get $width) (i32.const 1)))))
      (i32.store (local.get $entry) (i32.add
        (i32.add (i32x4.extract_lane 0 (local.get $sums)) (i32x4.extract_lane 1 (local.get $sums)))
        (i32.add (i32x4.extract_lane 2 (local.get $sums)) (i32x4.extract_lane 3 (local.get $sums)))))
      (local.set $entry (i32.add (local.get $entry) (i32.const 4)))
      (br_if $rows (i32.lt_u (local.get $entry) (local.get $end))))))
