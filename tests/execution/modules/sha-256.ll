; SHA-256 of one block for each invocation.
;
; kernel    sha
; groups    2 1 1
; pointer 0 i32  1810535886 -1939684256 1069696668 -1056339005 -1903914292 -376128339 -323210431 1045498823 -341775148 276179776 -2103282944 1475175476 1423037963 2017358903 245396727 -676585838 -151549004 -1365436888 -2110434804 -186481458 -1767976254 -35599005 638318719 -1329546087 769522482 -1276148904 245198806 700106234 1238727146 1327480206 -475407138 1946084603 -203855157 -1906774537 -2025260648 1680265888 -1873482175 -374102102 32155388 402986703 656974002 -1694886911 -1809001677 -137525801 -1576164133 -1592620087 -340436189 -1154762949 2116794263 1419280361 38965381 -47984397 -1461406011 1272579943 161259392 -1411317215 1624268949 -1679946177 1734591184 -835345635 1587649094 1168106726 -1494620205 1291498626
; pointer 1 i32  64 * 0
; result  1 i32  -315136917 1771748761 1225495001 -1729575403
; result  1 i32  -1385057393 725674591 -1246579813 -749275007
; result  1 i32  -1401798762 1764457905 314710937 1175898801
; result  1 i32  1738172179 1649789048 2033081413 -1773598354
; result  1 i32  249886946 489273261 391506324 306076903
; result  1 i32  -13152876 1376855055 -1333251417 793986110
; result  1 i32  -433606308 -1936518516 917042304 -1375438392
; result  1 i32  319048152 1810010242 -117856131 -1827913977
; result  1 i32  -1587731462 1091603545 -801655423 -692320764
; result  1 i32  565270840 -1610833153 892957143 -266936528
; result  1 i32  1659584873 263530683 775529012 314885735
; result  1 i32  974264018 -1080327723 -272696435 -1778424540
; result  1 i32  1902992337 125539756 194356900 -807502463
; result  1 i32  -1070015340 1261605411 1210504175 1056500354
; result  1 i32  1033292291 -66063627 -1061114598 1587350259
; result  1 i32  2007663318 2095270260 -1758464649 -1151803118

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

@K = addrspace(2) constant [64 x i32] [i32 1116352408, i32 1899447441, i32 -1245643825, i32 -373957723, i32 961987163, i32 1508970993, i32 -1841331548, i32 -1424204075, i32 -670586216, i32 310598401, i32 607225278, i32 1426881987, i32 1925078388, i32 -2132889090, i32 -1680079193, i32 -1046744716, i32 -459576895, i32 -272742522, i32 264347078, i32 604807628, i32 770255983, i32 1249150122, i32 1555081692, i32 1996064986, i32 -1740746414, i32 -1473132947, i32 -1341970488, i32 -1084653625, i32 -958395405, i32 -710438585, i32 113926993, i32 338241895, i32 666307205, i32 773529912, i32 1294757372, i32 1396182291, i32 1695183700, i32 1986661051, i32 -2117940946, i32 -1838011259, i32 -1564481375, i32 -1474664885, i32 -1035236496, i32 -949202525, i32 -778901479, i32 -694614492, i32 -200395387, i32 275423344, i32 430227734, i32 506948616, i32 659060556, i32 883997877, i32 958139571, i32 1322822218, i32 1537002063, i32 1747873779, i32 1955562222, i32 2024104815, i32 -2067236844, i32 -1933114872, i32 -1866530822, i32 -1538233109, i32 -1090935817, i32 -965641998], align 4

; Function Attrs: convergent nofree norecurse nounwind
define void @sha(i32 addrspace(1)* nocapture readonly %in, i32 addrspace(1)* nocapture writeonly %out) #99 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %w = alloca [64 x i32], align 4
  %call = call i32 @llvm.opencl.get.global.id(i32 0) #4
  %0 = bitcast [64 x i32]* %w to i8*
  call void @llvm.lifetime.start.p0i8(i64 256, i8* nonnull %0) #5
  %mul = shl nsw i32 %call, 3
  br label %for.body

for.body:                                         ; preds = %entry, %for.body
  %t.0203 = phi i32 [ 0, %entry ], [ %inc, %for.body ]
  %add = add nsw i32 %t.0203, %mul
  %and = and i32 %add, 63
  %arrayidx = getelementptr inbounds i32, i32 addrspace(1)* %in, i32 %and
  %1 = load i32, i32 addrspace(1)* %arrayidx, align 4
  %arrayidx1 = getelementptr inbounds [64 x i32], [64 x i32]* %w, i32 0, i32 %t.0203
  store i32 %1, i32* %arrayidx1, align 4
  %inc = add nuw nsw i32 %t.0203, 1
  %cmp = icmp ult i32 %t.0203, 15
  br i1 %cmp, label %for.body, label %for.body6

for.body6:                                        ; preds = %for.body, %for.body6
  %t2.0204 = phi i32 [ %inc49, %for.body6 ], [ 16, %for.body ]
  %sub = add nsw i32 %t2.0204, -16
  %arrayidx7 = getelementptr inbounds [64 x i32], [64 x i32]* %w, i32 0, i32 %sub
  %2 = load i32, i32* %arrayidx7, align 4
  %sub8 = add nsw i32 %t2.0204, -15
  %arrayidx9 = getelementptr inbounds [64 x i32], [64 x i32]* %w, i32 0, i32 %sub8
  %3 = load i32, i32* %arrayidx9, align 4
  %or = call i32 @llvm.fshl.i32(i32 %3, i32 %3, i32 25)
  %or18 = call i32 @llvm.fshl.i32(i32 %3, i32 %3, i32 14)
  %xor = xor i32 %or, %or18
  %shr21 = lshr i32 %3, 3
  %xor22 = xor i32 %xor, %shr21
  %sub24 = add nsw i32 %t2.0204, -7
  %arrayidx25 = getelementptr inbounds [64 x i32], [64 x i32]* %w, i32 0, i32 %sub24
  %4 = load i32, i32* %arrayidx25, align 4
  %sub27 = add nsw i32 %t2.0204, -2
  %arrayidx28 = getelementptr inbounds [64 x i32], [64 x i32]* %w, i32 0, i32 %sub27
  %5 = load i32, i32* %arrayidx28, align 4
  %or33 = call i32 @llvm.fshl.i32(i32 %5, i32 %5, i32 15)
  %or40 = call i32 @llvm.fshl.i32(i32 %5, i32 %5, i32 13)
  %xor41 = xor i32 %or33, %or40
  %shr44 = lshr i32 %5, 10
  %xor45 = xor i32 %xor41, %shr44
  %add23 = add i32 %4, %2
  %add26 = add i32 %add23, %xor22
  %add46 = add i32 %add26, %xor45
  %arrayidx47 = getelementptr inbounds [64 x i32], [64 x i32]* %w, i32 0, i32 %t2.0204
  store i32 %add46, i32* %arrayidx47, align 4
  %inc49 = add nuw nsw i32 %t2.0204, 1
  %cmp4 = icmp ult i32 %t2.0204, 63
  br i1 %cmp4, label %for.body6, label %for.body55

for.cond.cleanup54:                               ; preds = %for.body55
  %mul99 = shl nsw i32 %call, 3
  %arrayidx100 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %mul99
  store i32 %add95, i32 addrspace(1)* %arrayidx100, align 4
  %add102 = or i32 %mul99, 1
  %arrayidx103 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %add102
  store i32 %a.0205, i32 addrspace(1)* %arrayidx103, align 4
  %add105 = or i32 %mul99, 2
  %arrayidx106 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %add105
  store i32 %b.0206, i32 addrspace(1)* %arrayidx106, align 4
  %add108 = or i32 %mul99, 3
  %arrayidx109 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %add108
  store i32 %c.0207, i32 addrspace(1)* %arrayidx109, align 4
  %add111 = or i32 %mul99, 4
  %arrayidx112 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %add111
  store i32 %add94, i32 addrspace(1)* %arrayidx112, align 4
  %add114 = or i32 %mul99, 5
  %arrayidx115 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %add114
  store i32 %e.0209, i32 addrspace(1)* %arrayidx115, align 4
  %add117 = or i32 %mul99, 6
  %arrayidx118 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %add117
  store i32 %f.0210, i32 addrspace(1)* %arrayidx118, align 4
  %add120 = or i32 %mul99, 7
  %arrayidx121 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %add120
  store i32 %g.0211, i32 addrspace(1)* %arrayidx121, align 4
  call void @llvm.lifetime.end.p0i8(i64 256, i8* nonnull %0) #5
  ret void

for.body55:                                       ; preds = %for.body6, %for.body55
  %t51.0213 = phi i32 [ %inc97, %for.body55 ], [ 0, %for.body6 ]
  %h.0212 = phi i32 [ %g.0211, %for.body55 ], [ 1541459225, %for.body6 ]
  %g.0211 = phi i32 [ %f.0210, %for.body55 ], [ 528734635, %for.body6 ]
  %f.0210 = phi i32 [ %e.0209, %for.body55 ], [ -1694144372, %for.body6 ]
  %e.0209 = phi i32 [ %add94, %for.body55 ], [ 1359893119, %for.body6 ]
  %d.0208 = phi i32 [ %c.0207, %for.body55 ], [ -1521486534, %for.body6 ]
  %c.0207 = phi i32 [ %b.0206, %for.body55 ], [ 1013904242, %for.body6 ]
  %b.0206 = phi i32 [ %a.0205, %for.body55 ], [ -1150833019, %for.body6 ]
  %a.0205 = phi i32 [ %add95, %for.body55 ], [ 1779033703, %for.body6 ]
  %or58 = call i32 @llvm.fshl.i32(i32 %e.0209, i32 %e.0209, i32 26)
  %or61 = call i32 @llvm.fshl.i32(i32 %e.0209, i32 %e.0209, i32 21)
  %xor62 = xor i32 %or58, %or61
  %or65 = call i32 @llvm.fshl.i32(i32 %e.0209, i32 %e.0209, i32 7)
  %xor66 = xor i32 %xor62, %or65
  %and68 = and i32 %f.0210, %e.0209
  %neg = xor i32 %e.0209, -1
  %and69 = and i32 %g.0211, %neg
  %arrayidx72 = getelementptr inbounds [64 x i32], [64 x i32] addrspace(2)* @K, i32 0, i32 %t51.0213
  %6 = load i32, i32 addrspace(2)* %arrayidx72, align 4
  %arrayidx74 = getelementptr inbounds [64 x i32], [64 x i32]* %w, i32 0, i32 %t51.0213
  %7 = load i32, i32* %arrayidx74, align 4
  %xor70 = add i32 %xor66, %and68
  %add67 = add i32 %xor70, %h.0212
  %add71 = add i32 %add67, %and69
  %add73 = add i32 %add71, %6
  %add75 = add i32 %add73, %7
  %or79 = call i32 @llvm.fshl.i32(i32 %a.0205, i32 %a.0205, i32 30)
  %or82 = call i32 @llvm.fshl.i32(i32 %a.0205, i32 %a.0205, i32 19)
  %xor83 = xor i32 %or79, %or82
  %or86 = call i32 @llvm.fshl.i32(i32 %a.0205, i32 %a.0205, i32 10)
  %xor87 = xor i32 %xor83, %or86
  %and89202 = xor i32 %c.0207, %b.0206
  %xor90 = and i32 %and89202, %a.0205
  %and91 = and i32 %c.0207, %b.0206
  %xor92 = xor i32 %xor90, %and91
  %add93 = add i32 %xor92, %xor87
  %add94 = add i32 %add75, %d.0208
  %add95 = add i32 %add93, %add75
  %inc97 = add nuw nsw i32 %t51.0213, 1
  %cmp53 = icmp ult i32 %t51.0213, 63
  br i1 %cmp53, label %for.body55, label %for.cond.cleanup54
}

; Function Attrs: argmemonly mustprogress nofree nosync nounwind willreturn
declare void @llvm.lifetime.start.p0i8(i64 immarg, i8* nocapture) #1

; Function Attrs: convergent mustprogress nofree nounwind readnone willreturn
declare i32 @llvm.opencl.get.global.id(i32 noundef) #2

; Function Attrs: argmemonly mustprogress nofree nosync nounwind willreturn
declare void @llvm.lifetime.end.p0i8(i64 immarg, i8* nocapture) #1

; Function Attrs: nofree nosync nounwind readnone speculatable willreturn
declare i32 @llvm.fshl.i32(i32, i32, i32) #3

attributes #0 = { convergent nofree nounwind }
attributes #1 = { nofree nounwind willreturn }
attributes #2 = { convergent nofree nounwind readnone willreturn }
attributes #3 = { nofree nounwind readnone willreturn }
attributes #4 = { convergent nounwind readnone willreturn }
attributes #5 = { nounwind }

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
attributes #99 = { nounwind "kernel" }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @sha, !901}
!901 = !{!"arg_name_type", !"int*", !"int*"}
